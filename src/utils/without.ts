/** The same values, but for one of them. */
export function without<Value>(
  values: Readonly<Record<string, Value>>,
  key: string,
): Record<string, Value> {
  const { [key]: _, ...others } = values;
  return others;
}
