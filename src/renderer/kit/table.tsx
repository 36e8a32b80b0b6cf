/*
 * Draws rows of any type as an HTML table: the columns give the headings and turn a row into its
 * cells, so the table itself never reads a field of a row.
 */
import './table.css';
import type { ReactNode } from 'react';

export interface TableColumn<Row> {
  /**
   * Serves as the React key in the heading and in the rows, so no two columns may share it.
   */
  id: string;
  title: ReactNode;
  align?: 'left' | 'center' | 'right' | undefined;
  cell(row: Row): ReactNode;
}

export interface TableProps<Row> {
  columns: readonly TableColumn<Row>[];
  rows: readonly Row[];
  /**
   * Has to differ from row to row, as React matches rows by it.
   */
  rowKey(row: Row, index: number): string | number;
  /** The accessible name. */
  label?: string;
}

export function Table<Row>({ columns, rows, rowKey, label }: TableProps<Row>) {
  return (
    <div className="table">
      <table aria-label={label}>
        <thead>
          <tr>
            {columns.map(({ id, title, align }) => (
              <th key={id} scope="col" align={align}>
                {title}
              </th>
            ))}
          </tr>
        </thead>
        <tbody>
          {rows.map((row, index) => (
            <tr key={rowKey(row, index)}>
              {columns.map(({ id, align, cell }) => (
                <td key={id} align={align}>
                  {cell(row)}
                </td>
              ))}
            </tr>
          ))}
        </tbody>
      </table>
    </div>
  );
}
