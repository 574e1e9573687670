import { isRecord } from '#shared/json.ts';

/** What a tool answered, as text: its words where there are any, otherwise its data. */
export function outputText(output: unknown): string {
  if (typeof output === 'string') return output;
  if (output === undefined || output === null) return '';
  if (Array.isArray(output)) return output.map(outputText).filter(Boolean).join('\n');
  if (!isRecord(output)) return JSON.stringify(output);
  for (const field of ['text', 'stdout', 'content', 'result']) {
    if (output[field] !== undefined) return outputText(output[field]);
  }
  return JSON.stringify(output, null, 2);
}
