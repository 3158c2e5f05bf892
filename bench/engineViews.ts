import Papa from 'papaparse';
import { buildBoardColumns } from '../src/database/engine/board';
import { computeColumnCalculation } from '../src/database/engine/calculations';
import { buildChartSeries } from '../src/database/engine/charts';
import { buildCsvImportMapping, mapCsvRecords, parseCsvText } from '../src/database/engine/csvImport';
import { buildCsvExport, buildExportTable } from '../src/database/engine/exportTable';
import { compileFormula } from '../src/database/engine/formula/evaluate';
import type { DatabaseRow, SchemaProperty } from '../src/database/engine/types';
import { makeRows, schema } from './engineRows';
import { type Figure, measure } from './measure';

const FORMULA = 'if(done || empty(due), 0, round(amount * 1.19, 2) + datediff("due", today(), "days"))';

/** Totals, board, chart, formula and CSV over 100,000 rows of twelve properties. */
export async function benchEngineViews(): Promise<Figure[]> {
  const rows = makeRows(100_000);
  const csv = buildCsvExport(rows, schema);
  return [
    await measure('sum of a column', 100, () => computeColumnCalculation(rows, property('amount'), 'sum')),
    await measure('dates of a column', 100, () => computeColumnCalculation(rows, property('due'), 'date_range')),
    await measure('board columns', 100, () => buildBoardColumns(rows, property('status'), {})),
    await measure('chart of amounts by tag', 200, () =>
      buildChartSeries(rows, property('tags'), { measureProperty: property('amount') }),
    ),
    await measure('formula over every row', 500, () => rows.map(compileFormula(FORMULA, schema))),
    ...(await benchExport(rows)),
    ...(await benchImport(csv)),
  ];
}

function property(id: string): SchemaProperty {
  const found = schema.find((candidate) => candidate.property_id === id);
  if (!found) throw new Error(`The schema has no property "${id}".`);
  return found;
}

/** Twice the time that the general library needs for the text alone. */
async function benchExport(rows: DatabaseRow[]): Promise<Figure[]> {
  const table = buildExportTable(rows, schema);
  const library = await measure('', 0, () => Papa.unparse(table));
  return [await measure('CSV export', 2 * library.value, () => buildCsvExport(rows, schema))];
}

async function benchImport(csv: string): Promise<Figure[]> {
  const library = await measure('', 0, () => Papa.parse(csv));
  const work = () => {
    const { headers, records } = parseCsvText(csv);
    return mapCsvRecords(records, buildCsvImportMapping(headers, schema), schema);
  };
  return [await measure('CSV import', 2 * library.value, work)];
}
