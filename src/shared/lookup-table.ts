/** Returns a table for names from outside. It inherits nothing, while an ordinary object also has a "constructor". */
export function lookupTable<Value>(
  entries: Readonly<Partial<Record<string, Value>>>,
): Readonly<Partial<Record<string, Value>>> {
  const table: Partial<Record<string, Value>> = Object.create(null);
  return Object.assign(table, entries);
}
