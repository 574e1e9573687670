import path from 'node:path';
import type { CallDescription } from '#shared/app-connectors/worker-protocol.ts';
import type { Microsoft365Tool, ToolCall } from './tool.ts';

/** Describes a call for the question to the user. Throws if the input is invalid, as the call itself would. */
export async function describeCall(
  tool: Microsoft365Tool,
  input: unknown,
  call: ToolCall,
): Promise<CallDescription> {
  const valid = tool.input.parse(input) as Record<string, unknown>;
  return tool.describe ? tool.describe(valid, call) : describeInput(valid);
}

/** Describes a call by its input alone. */
export function describeInput(valid: Record<string, unknown>): CallDescription {
  const recipients = ['to', 'cc', 'bcc', 'attendees', 'optional_attendees'].flatMap((name) =>
    readTexts(valid[name]),
  );
  return {
    recipients,
    titles: ['subject', 'title', 'name'].flatMap((name) => readTexts(valid[name])),
    content: describeContent(valid),
    attachments: readTexts(valid.attachments).map((file) => path.basename(file)),
  };
}

/** Returns the time, the place and the text that a call names. */
export function describeContent(input: Record<string, unknown>): string | undefined {
  const time = [input.start, input.end].flatMap(readTexts).join(' – ').replaceAll('T', ' ');
  const { location, body, text, text_for_others: textForOthers } = input;
  return readTexts([time, location, body, text, textForOthers]).join('\n') || undefined;
}

function readTexts(value: unknown): string[] {
  const values: unknown[] = Array.isArray(value) ? value : [value];
  return values.filter((item) => typeof item === 'string' && item !== '') as string[];
}
