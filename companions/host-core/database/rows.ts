type NullableNames<Row> = {
  [Name in keyof Row]-?: null extends Row[Name] ? Name : never;
}[keyof Row];

/** A row with its nullable columns as optional members. */
export type Present<Row> = Omit<Row, NullableNames<Row>> & {
  [Name in NullableNames<Row>]?: Exclude<Row[Name], null>;
};

/** Leaves out columns that are null. Changes the row in place, so it must be the caller's own. */
export function present<Row extends object>(row: Row): Present<Row> {
  const columns = row as Record<string, unknown>;
  for (const name of Object.keys(columns)) {
    if (columns[name] === null) columns[name] = undefined;
  }
  return row as unknown as Present<Row>;
}
