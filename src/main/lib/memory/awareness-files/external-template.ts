import { isRecord, parseJson } from '#shared/json.ts';

const title = '# User Memory Profile';
const dataComment = /<!--\s*RAW_JSON_START([\s\S]*?)RAW_JSON_END\s*-->/;
const templateLine = /^(?:# User Memory Profile|## Memory Block|> (?:Last updated|Version):.*)$/;

/** Returns whether the user profile of another product is the template that it creates, without any content. */
export function isEmptyExternalTemplate(text: string): boolean {
  const [comment, json = ''] = dataComment.exec(text) ?? [];
  if (comment === undefined) return false;
  const data = parseJson(json.trim());
  if (!isRecord(data) || !('memoryBlock' in data) || !isEmpty(data.memoryBlock)) return false;
  const lines = text
    .replace(comment, () => '')
    .split(/\r?\n/)
    .map((line) => line.trim())
    .filter((line) => line !== '');
  return lines.includes(title) && lines.every((line) => templateLine.test(line));
}

function isEmpty(memoryBlock: unknown): boolean {
  if (typeof memoryBlock === 'string') return memoryBlock.trim() === '';
  return (
    memoryBlock === null ||
    (typeof memoryBlock === 'object' && Object.keys(memoryBlock).length === 0)
  );
}
