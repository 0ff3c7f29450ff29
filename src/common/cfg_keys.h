// Keys of configuration files that several folders read or write. GUI scripts and stored files spell them
// too, so none may change.
#pragma once

namespace cfg_key {

// The program's own settings.
inline constexpr char scanner_id[] = "KtlProperties.ScannerId";          // the scanner in use
inline constexpr char last_scanner_id[] = "KtlProperties.ScannerIdLast"; // the last one that was chosen
inline constexpr char capture_path[] = "KtlProperties.CapturePath";
inline constexpr char finalize_path[] = "KtlProperties.FinalizePath";
inline constexpr char last_template_id[] = "TvkJob.JobTemplateId"; // of the job that was made last

// The scan settings kept with a job.
inline constexpr char last_settings[] = "Ktl.SettingsLast";

// What a job's file tells of the job itself.
inline constexpr char job_id[] = "Job.JobId";
inline constexpr char job_name[] = "Job.JobName";
inline constexpr char job_info[] = "Job.ShortInfo";
inline constexpr char job_template_id[] = "Job.JobTemplateId";
inline constexpr char job_template_name[] = "Job.JobTemplateName";
inline constexpr char job_created[] = "Job.CreateTime";
inline constexpr char job_modified[] = "Job.JobModificationTime";
inline constexpr char job_images[] = "Job.ImageCount";
inline constexpr char job_version[] = "Job.KtlVersionId"; // of the program that wrote it

} // namespace cfg_key
