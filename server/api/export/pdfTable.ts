import { drawLine, LINE_HEIGHT, layOut, makeRoom, type Pdf, type TextBox } from './pdfText';

const PADDING = 4;
const HEADER_FILL = '#f6f8fa';
/** A higher header would leave the rows too little of each page. */
const MOST_REPEATED_LINES = 6;

/** Columns of equal width, under the first row on every page. A row that is higher than a page goes on on the next one. */
export function writeTable(pdf: Pdf, rows: string[][], { left, width, size }: TextBox, borderColor: string): void {
  const columns = rows.reduce((most, row) => Math.max(most, row.length), 0);
  const columnWidth = width / columns;
  const lineHeight = size * LINE_HEIGHT;
  const boxOf = (column: number) => ({
    left: left + column * columnWidth + PADDING,
    width: columnWidth - 2 * PADDING,
    size,
  });
  let headerLineCount = 0;
  const writeRow = (row: string[], isHeader: boolean) => {
    const cells = Array.from({ length: columns }, (_, at) => layOut(pdf, [{ text: row[at] ?? '' }], boxOf(at)));
    const lineCount = cells.reduce((most, lines) => Math.max(most, lines.length), 1);
    if (isHeader) headerLineCount = lineCount;
    for (let done = 0; done < lineCount; ) {
      const isNewPage = makeRoom(pdf, (lineCount - done) * lineHeight + 2 * PADDING);
      if (isNewPage && !isHeader && headerLineCount <= MOST_REPEATED_LINES) writeRow(rows[0] ?? [], true);
      const top = pdf.y;
      const count = Math.min(
        lineCount - done,
        Math.max(1, Math.floor((pdf.page.maxY() - top - 2 * PADDING) / lineHeight)),
      );
      const height = count * lineHeight + 2 * PADDING;
      cells.forEach((lines, column) => {
        pdf.rect(left + column * columnWidth, top, columnWidth, height).lineWidth(0.5);
        if (isHeader) pdf.fillAndStroke(HEADER_FILL, borderColor);
        else pdf.stroke(borderColor);
        lines.slice(done, done + count).forEach((line, index) => {
          const box = isHeader ? { ...boxOf(column), color: 'black' } : boxOf(column);
          drawLine(pdf, line, top + PADDING + index * lineHeight, box);
        });
      });
      pdf.y = top + height;
      done += count;
    }
  };
  rows.forEach((row, index) => {
    writeRow(row, index === 0);
  });
}
