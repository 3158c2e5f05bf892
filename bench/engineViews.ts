/*
 * Times what the views compute from 100,000 generated rows: totals, board columns, chart series, a
 * formula, and CSV in both directions. The first group is held to fixed times in milliseconds. The
 * CSV figures are ratios to a general library run on the same machine, so they depend less on its
 * speed. The text for the import is exported from the same rows before any timing starts.
 */
import Papa from 'papaparse';
import { ON_DEVICE } from '../src/database/engine/dates/calendar';
import { compileFormula } from '../src/database/engine/formula/evaluate';
import { buildBoardColumns } from '../src/database/engine/layouts/board';
import { buildChartSeries } from '../src/database/engine/layouts/charts';
import { computeColumnCalculation } from '../src/database/engine/query/calculations';
import { buildCsvImportMapping, mapCsvRecords } from '../src/database/engine/transfer/csvImport';
import { parseCsvText } from '../src/database/engine/transfer/csvText';
import { buildCsvExport, buildExportTable } from '../src/database/engine/transfer/exportTable';
import type { DatabaseRow, SchemaProperty } from '../src/shared/databaseTypes';
import { makeRows, schema } from './engineRows';
import { type Figure, measure, median } from './measure';

/**
 * Rows that are done or have no due date take the short branch; the others need arithmetic,
 * rounding and a date difference.
 */
const FORMULA = 'if(done || empty(due), 0, round(amount * 1.19, 2) + datediff("due", today(), "days"))';

/** Totals, board, chart, formula and CSV over 100,000 rows of twelve properties. */
export async function benchEngineViews(): Promise<Figure[]> {
  const rows = makeRows(100_000);
  const csv = buildCsvExport(rows, schema, ON_DEVICE);
  return [
    await measure('sum of a column', 100, () => computeColumnCalculation(rows, property('amount'), 'sum', ON_DEVICE)),
    await measure('dates of a column', 100, () =>
      computeColumnCalculation(rows, property('due'), 'date_range', ON_DEVICE),
    ),
    await measure('board columns', 100, () => buildBoardColumns(rows, property('status'), {})),
    await measure('chart of amounts by tag', 200, () =>
      buildChartSeries(rows, property('tags'), { measureProperty: property('amount') }, ON_DEVICE),
    ),
    await measure('formula over every row', 500, () => rows.map(compileFormula(FORMULA, schema, ON_DEVICE))),
    await benchExport(rows),
    await benchImport(csv),
  ];
}

/**
 * Fails at once on an unknown id, so that a renamed property cannot lead to a measurement of
 * nothing.
 */
function property(id: string): SchemaProperty {
  const found = schema.find((candidate) => candidate.property_id === id);
  if (!found) throw new Error(`The schema has no property "${id}".`);
  return found;
}

/** How many times longer our work takes than the general library needs for the text alone, run in turn. */
async function compare(name: string, work: () => unknown, library: () => unknown): Promise<Figure> {
  const times: { own: number[]; library: number[] } = { own: [], library: [] };
  // The two take turns, so a slow spell of the machine falls on both and not on one side alone.
  for (let run = 0; run < 9; run += 1) {
    times.library.push((await measure('', 0, library, 1)).value);
    times.own.push((await measure('', 0, work, 1)).value);
  }
  // The figure is a ratio: 300 ms beside 200 gives 1.5, within the budget of 2.
  const [own, other] = [median(times.own), median(times.library)];
  return {
    name: `${name} (${own.toFixed(0)} ms beside ${other.toFixed(0)})`,
    value: own / other,
    unit: 'x',
    budget: 2,
  };
}

function benchExport(rows: DatabaseRow[]): Promise<Figure> {
  // Built outside the timing, so the library only turns a finished table into text, while our side
  // starts from the rows each time.
  const table = buildExportTable(rows, schema, ON_DEVICE);
  return compare(
    'CSV export',
    () => buildCsvExport(rows, schema, ON_DEVICE),
    () => Papa.unparse(table),
  );
}

function benchImport(csv: string): Promise<Figure> {
  // Covers the whole way from text to values: parsing, matching the headers to the schema, and
  // converting the records.
  const work = () => {
    const { headers, records } = parseCsvText(csv);
    return mapCsvRecords(records, buildCsvImportMapping(headers, schema), schema, ON_DEVICE);
  };
  return compare('CSV import', work, () => Papa.parse(csv, { header: true }));
}
