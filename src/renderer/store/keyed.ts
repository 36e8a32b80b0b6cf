/** The record without one of its keys; the same record when it has no such key. */
export function withoutRecordKey<Value>(
  record: Record<string, Value>,
  key: string,
): Record<string, Value> {
  if (!Object.hasOwn(record, key)) return record;
  const { [key]: _removed, ...rest } = record;
  return rest;
}

/** The record with a value; the same record when it holds that very value already. */
export function withRecordKey<Value>(
  record: Record<string, Value>,
  key: string,
  value: Value,
): Record<string, Value> {
  return record[key] === value && Object.hasOwn(record, key) ? record : { ...record, [key]: value };
}
