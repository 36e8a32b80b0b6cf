type NullableNames<Row> = {
  [Name in keyof Row]-?: null extends Row[Name] ? Name : never;
}[keyof Row];

/** A row with its nullable columns as optional members. */
export type Present<Row> = Omit<Row, NullableNames<Row>> & {
  [Name in NullableNames<Row>]?: Exclude<Row[Name], null>;
};

/** What a row lacks, an answer leaves out. */
export function present<Row extends object>(row: Row): Present<Row> {
  return Object.fromEntries(
    Object.entries(row).filter(([, value]) => value !== null),
  ) as Present<Row>;
}
