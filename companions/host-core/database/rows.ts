type NullableNames<Row> = {
  [Name in keyof Row]-?: null extends Row[Name] ? Name : never;
}[keyof Row];

/** A row with its nullable columns as optional members. */
export type Present<Row> = Omit<Row, NullableNames<Row>> & {
  [Name in NullableNames<Row>]?: Exclude<Row[Name], null>;
};

/** What a row lacks, an answer leaves out. Takes a row of one's own: it is changed in place. */
export function present<Row extends object>(row: Row): Present<Row> {
  const columns = row as Record<string, unknown>;
  for (const name of Object.keys(columns)) {
    if (columns[name] === null) columns[name] = undefined;
  }
  return row as unknown as Present<Row>;
}
