import { isPlainRecord } from '#shared/json.ts';

const notice = 'Sensitive tool result withheld. Do not retrieve it again without user permission.';
const keptTypes = new Set(['text', 'file', 'directory']);
const keptKeys = new Set(
  (
    'content type text file filePath numLines startLine totalLines stdout stderr output result isError ' +
    'is_error exitCode exit_code structuredContent resource mimeType uri data blob'
  ).split(' '),
);

/** Returns a result of the same shape in which every text is replaced by a notice. */
export function withholdSensitiveResult<Result>(result: Result): Result {
  return withhold(result, '') as Result;
}

function withhold(value: unknown, key: string): unknown {
  if (typeof value === 'string') return key === 'type' && keptTypes.has(value) ? value : notice;
  if (Array.isArray(value))
    return key === 'content'
      ? [{ type: 'text', text: notice }]
      : value.map((item) => withhold(item, ''));
  if (!isPlainRecord(value)) return value;
  return Object.fromEntries(
    Object.entries(value).map(([name, member], index) => [
      keptKeys.has(name) ? name : `withheld_${index}`,
      withhold(member, name),
    ]),
  );
}
