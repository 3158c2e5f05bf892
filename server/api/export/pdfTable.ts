/*
 * Measures and draws tables whose cells wrap within equal columns. Measuring and drawing share
 * `columnsOf`, so the height predicted for the first rows follows the same wrapping as the drawn
 * ones. Drawing goes down the page through `pdf.y`, which each slice of a row leaves at its lower
 * edge for the next.
 */
import { drawLine, LINE_HEIGHT, layOut, makeRoom, type Pdf, type TextBox } from './pdfText';

const PADDING = 4;
const HEADER_FILL = '#f6f8fa';
/** A higher header would leave the rows too little of each page. */
const MOST_REPEATED_LINES = 6;

function columnsOf(rows: string[][], { left, width, size }: TextBox) {
  // The longest row sets the number of columns; shorter rows are filled up with empty cells.
  const count = rows.reduce((most, row) => Math.max(most, row.length), 0);
  const columnWidth = width / count;
  const boxOf = (column: number) => ({
    left: left + column * columnWidth + PADDING,
    width: columnWidth - 2 * PADDING,
    size,
  });
  const layOutRow = (pdf: Pdf, row: string[]) =>
    Array.from({ length: count }, (_, at) => layOut(pdf, [{ text: row[at] ?? '' }], boxOf(at)));
  return { columnWidth, boxOf, layOutRow };
}

/**
 * Starts at 1, so a row of blank cells still gets the height of one line.
 */
const lineCountOf = (cells: unknown[][]) => cells.reduce((most, lines) => Math.max(most, lines.length), 1);

/** The height of the header and the row below it. */
export function heightOfFirstRows(pdf: Pdf, rows: string[][], box: TextBox): number {
  const { layOutRow } = columnsOf(rows, box);
  // A header of two lines above a row of three gives five line heights plus 16 points of padding.
  const heights = rows
    .slice(0, 2)
    .map((row) => lineCountOf(layOutRow(pdf, row)) * box.size * LINE_HEIGHT + 2 * PADDING);
  return heights.reduce((sum, height) => sum + height, 0);
}

/** Columns of equal width, under the first row on every page. A row that is higher than a page goes on on the next one. */
export function writeTable(pdf: Pdf, rows: string[][], box: TextBox, borderColor: string): void {
  const { columnWidth, boxOf, layOutRow } = columnsOf(rows, box);
  const lineHeight = box.size * LINE_HEIGHT;
  let headerLineCount = 0;
  const writeRow = (row: string[], isHeader: boolean) => {
    const cells = layOutRow(pdf, row);
    const lineCount = lineCountOf(cells);
    if (isHeader) headerLineCount = lineCount;
    for (let done = 0; done < lineCount; ) {
      const isNewPage = makeRoom(pdf, (lineCount - done) * lineHeight + 2 * PADDING);
      // Repeating the header moves `pdf.y`, so `top` is read only afterwards. A header never
      // repeats itself, which also ends the recursion.
      if (isNewPage && !isHeader && headerLineCount <= MOST_REPEATED_LINES) writeRow(rows[0] ?? [], true);
      const top = pdf.y;
      // At least one line is taken, or the loop would never end where no room is left. With 200
      // points free and lines of 12, 16 lines fit, and a row of 30 leaves 14 for the next round.
      const count = Math.min(
        lineCount - done,
        Math.max(1, Math.floor((pdf.page.maxY() - top - 2 * PADDING) / lineHeight)),
      );
      const height = count * lineHeight + 2 * PADDING;
      cells.forEach((lines, column) => {
        pdf.rect(box.left + column * columnWidth, top, columnWidth, height).lineWidth(0.5);
        // The fill comes before the text, which it would otherwise cover.
        if (isHeader) pdf.fillAndStroke(HEADER_FILL, borderColor);
        else pdf.stroke(borderColor);
        lines.slice(done, done + count).forEach((line, index) => {
          const cell = isHeader ? { ...boxOf(column), color: 'black' } : boxOf(column);
          drawLine(pdf, line, top + PADDING + index * lineHeight, cell);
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
