import { LinkifiedText } from '../../core/links/LinkifiedText';
import type { EditorBlock } from '../../shared/records';

/** A stored table; its first row repeats the headers. */
export function SimpleTableBlock({ data }: { data: EditorBlock }) {
  const headers = Array.isArray(data.headers) ? data.headers : [];
  const rows = Array.isArray(data.rows) ? data.rows.filter(Array.isArray) : [];
  const body = headers.length > 0 ? rows.slice(1) : rows;
  const columns = Array.from({ length: Math.max(1, headers.length, ...body.map((row) => row.length)) }, (_, at) => at);
  const cell = (value: unknown) => <LinkifiedText value={value === undefined || value === null ? '' : String(value)} />;
  return (
    // Focusable, so that a wide table scrolls by keyboard.
    // biome-ignore lint/a11y/noNoninteractiveTabindex: a region that scrolls takes the focus
    <section className="simple-table-block" tabIndex={0} aria-label="Table">
      <table>
        {headers.length > 0 && (
          <thead>
            <tr>
              {columns.map((column) => (
                <th key={column} scope="col">
                  {cell(headers[column])}
                </th>
              ))}
            </tr>
          </thead>
        )}
        <tbody>
          {body.map((row, index) => (
            // biome-ignore lint/suspicious/noArrayIndexKey: rows have no identity and never move here
            <tr key={index}>
              {columns.map((column) => (
                <td key={column}>{cell(row[column])}</td>
              ))}
            </tr>
          ))}
          {body.length === 0 && (
            <tr>
              <td colSpan={columns.length}>Empty table</td>
            </tr>
          )}
        </tbody>
      </table>
    </section>
  );
}
