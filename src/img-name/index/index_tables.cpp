/*
 * Prints index variables for people to read: as a table with semicolons, as help texts, as an
 * Excel XML workbook, or as plain documentation. index_print_index_list builds its own list of the
 * built-in variables, sorts it by name and hands it to the printers that the mask selects.
 * tvk_index_list_print_var_docu instead walks the caller's list in its own order and leaves some
 * entries out. The bits in an entry's wise decide which kinds are shown for it, and all output
 * goes to a stream that the caller has opened and must close.
 */
#include "img-name/index/index_builtin.h"

#include "img-name/name_escape.h"

#include <algorithm>

namespace {

using entries_t = std::vector<index_list_entry_t>;

// An entry can have several of these bits at once, so the printers test every row of a table
// instead of looking one up.
struct kind_title {
    index_wise_t bit;
    const char *title;
};

// The order here is the order of the printed columns. The longest title has 23 characters; one of
// more than 24 would push the columns after it out of line.
constexpr kind_title table_columns[] = {{INDEX_FOR_IMAGE_PATH, "Image path"},
                                        {INDEX_FOR_IMAGE_NAME, "Image name"},
                                        {INDEX_FOR_TRACE_PATH, "Trace path"},
                                        {INDEX_FOR_TRACE_FILE, "Trace file"},
                                        {INDEX_FOR_TRACE_ENTRY, "Trace entry"},
                                        {INDEX_FOR_TRACE_PREFIX, "Trace prefix"},
                                        {INDEX_FOR_TRACE_POSTFIX, "Trace postfix"},
                                        {INDEX_FOR_INDEX_PATH, "Index path"},
                                        {INDEX_FOR_CAPTURE_PATH, "Capture path"},
                                        {INDEX_FOR_FINALIZE_BATCH, "Finalize batch"},
                                        {INDEX_FOR_TEXT_PATH, "Text path"},
                                        {INDEX_FOR_TEXT_FILE, "Text file"},
                                        {INDEX_FOR_TEXT_ENTRY, "Text entry"},
                                        {INDEX_FOR_FOLPDF, "Multi page PDF"},
                                        {INDEX_FOR_MPAGE_NAME, "Multi page name"},
                                        {INDEX_FOR_TRACE_ENTRY_PREFIX, "Trace entry prefix"},
                                        {INDEX_FOR_TRACE_ENTRY_POSTFIX, "Trace entry postfix"},
                                        {INDEX_FOR_DATE_TIME, "Date/Time"},
                                        {INDEX_COMBO_PDF_META_DATA_SET, "Combo PDF Meta data set"},
                                        {INDEX_FOR_JOB_INDEX, "Job index"},
                                        {INDEX_FOR_PAGE_INDEX, "Page index"},
                                        {INDEX_COMBO_NUMBERING_ORDER, "Combo Numbering order"},
                                        {INDEX_FOR_META_DATA_SET, "Meta data set"},
                                        {INDEX_FOR_NUMBERING_ORDER, "Numbering order"},
                                        {INDEX_FOR_JOB_NAME, "Job name"},
                                        {INDEX_COMBO_TIF_META_DATA_SET, "Combo tiff meta data"}};

// A variable that has one of these is left out of the documentation,
constexpr index_wise_t undocumented =
    INDEX_FOR_CAPTURE_PATH | INDEX_FOR_FINALIZE_BATCH | INDEX_FOR_FOLPDF | INDEX_FOR_MPAGE_NAME
    | INDEX_COMBO_PDF_META_DATA_SET | INDEX_FOR_JOB_INDEX | INDEX_FOR_PAGE_INDEX | INDEX_COMBO_NUMBERING_ORDER
    | INDEX_FOR_META_DATA_SET | INDEX_FOR_NUMBERING_ORDER;
// which leaves these.
constexpr kind_title documented[] = {{INDEX_FOR_IMAGE_PATH, "Image path"},
                                     {INDEX_FOR_IMAGE_NAME, "Image name"},
                                     {INDEX_FOR_INDEX_PATH, "Index path"},
                                     {INDEX_FOR_TEXT_PATH, "Text file path"},
                                     {INDEX_FOR_TEXT_FILE, "Text file"},
                                     {INDEX_FOR_TEXT_ENTRY, "Text entry"},
                                     {INDEX_FOR_TRACE_PATH, "Trace path"},
                                     {INDEX_FOR_TRACE_FILE, "Trace file"},
                                     {INDEX_FOR_TRACE_ENTRY, "Trace entry"},
                                     {INDEX_FOR_TRACE_PREFIX, "Trace prefix"},
                                     {INDEX_FOR_TRACE_POSTFIX, "Trace postfix"},
                                     {INDEX_FOR_TRACE_ENTRY_PREFIX, "Trace entry prefix"},
                                     {INDEX_FOR_TRACE_ENTRY_POSTFIX, "Trace entry postfix"}};

// The length leaves out the line feed.
void print_rule(std::FILE *fp, std::size_t length, char c) {
    std::fprintf(fp, "%s\n", std::string(length, c).c_str());
}

void print_count(std::FILE *fp, const entries_t &entries, char rule) {
    print_rule(fp, 37, rule);
    std::fprintf(fp, "Variable count: %zu\n", entries.size());
}

// Each kind takes 24 characters and a semicolon even when the entry lacks it, which keeps the
// columns in line. With a name of up to 48 characters a row is 52 + 26 * 25 = 702 characters long.
void print_table(std::FILE *fp, const entries_t &entries) {
    for (const index_list_entry_t &entry : entries) {
        std::fprintf(fp, " %-48s  ;", entry.var.c_str());
        for (auto [bit, title] : table_columns)
            std::fprintf(fp, "%-24s;", entry.wise & bit ? title : "");
        std::fputc('\n', fp);
    }
    print_count(fp, entries, '-');
}

// The rule goes in front of each entry, and print_count adds the one that closes the last.
void print_help(std::FILE *fp, const entries_t &entries) {
    for (const index_list_entry_t &entry : entries) {
        print_rule(fp, 37, '=');
        std::fprintf(fp, "%-48s\n----\n %s\n", entry.var.c_str(), entry.help.c_str());
    }
    print_count(fp, entries, '=');
}

// This is a format string: %zu takes the row count, and any other percent sign would have to be
// doubled. The XML declaration must be the first characters of a document, so nothing may come
// between the opening parenthesis and it. The text ends inside an open Row, which the caller fills
// with the headings and closes. ExpandedColumnCount has to match the five cells that
// print_spreadsheet writes for each row.
constexpr char workbook_start[] = R"(<?xml version="1.0" encoding="UTF-8"?>
<?mso-application progid="Excel.Sheet"?>
<Workbook xmlns:c="urn:schemas-microsoft-com:office:component:spreadsheet"
 xmlns:html="http://www.w3.org/TR/REC-html40"
 xmlns:o="urn:schemas-microsoft-com:office:office"
 xmlns:xsi="http://www.w3.org/2001/XMLSchema-instance"
 xmlns="urn:schemas-microsoft-com:office:spreadsheet"
 xmlns:x2="http://schemas.microsoft.com/office/excel/2003/xml"
 xmlns:ss="urn:schemas-microsoft-com:office:spreadsheet"
 xmlns:x="urn:schemas-microsoft-com:office:excel">
 <DocumentProperties xmlns="urn:schemas-microsoft-com:office:office">
  <Author>Ketterly</Author>
  <LastAuthor>Ketterly</LastAuthor>
  <Created>2016-02-17T12:29:23Z</Created>
  <LastSaved>2016-02-17T12:31:21Z</LastSaved>
  <Version>12.00</Version>
 </DocumentProperties>
 <ExcelWorkbook xmlns="urn:schemas-microsoft-com:office:excel">
  <WindowHeight>13350</WindowHeight>
  <WindowWidth>22515</WindowWidth>
  <WindowTopX>240</WindowTopX>
  <WindowTopY>30</WindowTopY>
  <ProtectStructure>False</ProtectStructure>
  <ProtectWindows>False</ProtectWindows>
 </ExcelWorkbook>
 <Styles>
  <Style ss:ID="Default" ss:Name="Normal">
   <Alignment ss:Vertical="Bottom"/>
   <Borders/>
   <Font ss:FontName="Calibri" ss:Size="11" ss:Color="#000000"/>
   <Interior/>
   <NumberFormat/>
   <Protection/>
  </Style>
  <Style ss:ID="s62">
   <Alignment ss:Vertical="Bottom" ss:WrapText="1"/>
  </Style>
 </Styles>
 <Worksheet ss:Name="Variablen list">
  <Table ss:ExpandedColumnCount="5" ss:ExpandedRowCount="%zu" x:FullColumns="1" x:FullRows="1"
   ss:DefaultColumnWidth="120" ss:DefaultRowHeight="90">
   <Column/>
   <Column ss:Width="60"/>
   <Column ss:Width="60"/>
   <Column ss:Width="60"/>
   <Column ss:Width="772"/>
   <Row>
)";

// Written with fputs, not as a format, so a percent sign here would stand for itself.
constexpr char workbook_end[] = R"(  </Table>
  <WorksheetOptions xmlns="urn:schemas-microsoft-com:office:excel">
   <PageSetup>
    <Header x:Margin="0.3"/>
    <Footer x:Margin="0.3"/>
    <PageMargins x:Bottom="0.78740157499999996" x:Left="0.7" x:Right="0.7" x:Top="0.78740157499999996"/>
   </PageSetup>
   <Selected/>
   <Panes>
    <Pane>
     <Number>3</Number>
     <ActiveRow>1</ActiveRow>
    </Pane>
   </Panes>
   <ProtectObjects>False</ProtectObjects>
   <ProtectScenarios>False</ProtectScenarios>
  </WorksheetOptions>
 </Worksheet>
</Workbook>
)";

// The text is escaped, but style goes into the tag as it is: it must be a finished attribute with
// a space in front, such as the one that selects s62. The type String keeps Excel from reading a
// text as a number.
void print_cell(std::FILE *fp, cstr text, const char *style = "") {
    std::fprintf(fp, "    <Cell%s><Data ss:Type=\"String\">%s</Data></Cell>\n", style,
                 name_escaped(name_escape::excelxml, text.view()).c_str());
}

void print_spreadsheet(std::FILE *fp, const entries_t &entries) {
    // Sets of kind bits, one for each column of marks. No bit is in two of them, yet an entry with
    // bits from several gets several marks. They are written as numbers, so a change to the values
    // of the INDEX_FOR_ constants has to be carried over by hand.
    constexpr index_wise_t paths = 0x485, files = 0x80a, texts = 0x19070;
    // One row more than there are entries, for the headings: 3 entries make 4. Excel does not load
    // a sheet with more rows than it declares.
    std::fprintf(fp, workbook_start, entries.size() + 1);
    // These cells belong to the Row that workbook_start left open.
    for (const char *title : {"Variable", "Path", "File", "Entrys", "Help text"})
        print_cell(fp, title);
    std::fputs("   </Row>\n", fp);
    for (const index_list_entry_t &entry : entries) {
        // The height is fixed, so it must leave room for the help text: 15 points for each line
        // feed and for three more lines. A text with two line feeds gets (2 + 3) * 15 = 75. The
        // count is a signed difference type, hence %td.
        std::fprintf(fp, "   <Row ss:AutoFitHeight=\"0\" ss:Height=\"%td\">\n",
                     (std::ranges::count(entry.help, '\n') + 3) * 15);
        print_cell(fp, entry.var);
        for (index_wise_t kinds : {paths, files, texts})
            print_cell(fp, entry.wise & kinds ? "X" : "");
        // s62 wraps the text, without which the lines of the help would not show one below the
        // other.
        print_cell(fp, entry.help, " ss:StyleID=\"s62\"");
        std::fputs("   </Row>\n", fp);
    }
    std::fputs(workbook_end, fp);
}

} // namespace

void index_print_index_list(std::FILE *fp, unsigned mask) {
    index_list_t builtins;
    tvk_index_get_builtin_list(builtins);
    // Compares bytes, so capitals come before small letters. Only the local list is reordered.
    std::ranges::sort(builtins.list, {}, &index_list_entry_t::var);
    if (mask & INDEX_PRINT_TABLE)
        print_table(fp, builtins.list);
    if (mask & INDEX_PRINT_HELP)
        print_help(fp, builtins.list);
    // With another bit set as well, the workbook follows that output in the same stream and is no
    // longer an XML document by itself.
    if (mask & INDEX_PRINT_SPREADSHEET)
        print_spreadsheet(fp, builtins.list);
}

void tvk_index_list_print_var_docu(const index_list_t &list, std::FILE *fp) {
    constexpr const char *types[] = {"none", "integer", "string", "integer function", "string function"};
    // The address differs between runs, so two outputs cannot be compared byte for byte.
    std::fprintf(fp, "tvk_index_list_print_var_docu: entry %p\n", static_cast<const void *>(&list));
    for (const index_list_entry_t &entry : list.list) {
        // A single undocumented bit hides the entry, even if it has documented ones too.
        if (entry.var.empty() || entry.wise & undocumented)
            continue;
        print_rule(fp, 50, '-');
        // The names stand at the values of data_typ, so a new type needs its name at the matching
        // place. A value outside the table, a negative one included, prints as "none".
        std::fprintf(fp, "variable:     %s\ndata_typ:     %s\nVariable for:\n", entry.var.c_str(),
                     types[std::size_t(entry.data_typ) < std::size(types) ? entry.data_typ : 0]);
        // The 14 blanks put the titles below the values of the two lines above. A bit that is in
        // neither table hides nothing and adds no line here.
        for (auto [bit, title] : documented)
            if (entry.wise & bit)
                std::fprintf(fp, "%14s%s\n", "", title);
        std::fprintf(fp, "%s\n\n", entry.help.c_str());
    }
}
