import { isRecord } from '#shared/json.ts';
import { DesktopSessionSdkError } from '../session-sdk/errors.ts';

/** A file that a phone's prompt names. */
export interface AttachmentLink {
  name: string;
  uri: string;
  mimeType?: string;
}

interface SplitPrompt {
  prompt: string;
  /** What the other device adds for the agent, and the user does not see. */
  promptReminders?: string[];
}

const maxHiddenBlocks = 10;
const maxHiddenBytes = 100_000;
const loneSurrogate = /\p{Surrogate}/u;
const visibleAttachments: readonly unknown[] = ['resource_link', 'resource', 'image'];

/** Separates the text that the user has written from the reminders in hidden blocks. */
export function splitRemotePrompt(params: unknown): SplitPrompt {
  const blocks = readBlocks(params);
  const hidden = blocks.filter(isHidden);
  const visible = blocks.filter((block) => !isHidden(block));
  const prompt = visible
    .filter(({ type }) => type === undefined || type === 'text')
    .map(({ text }) => (typeof text === 'string' ? text : ''))
    .join('\n')
    .trim();
  if (hidden.length === 0) return { prompt };
  const promptReminders = hidden.map(({ text }) => (typeof text === 'string' ? text : ''));
  const isValid =
    hidden.length <= maxHiddenBlocks &&
    Buffer.byteLength(promptReminders.join('')) <= maxHiddenBytes &&
    promptReminders.every((text) => text.trim() !== '' && !loneSurrogate.test(text)) &&
    hidden.every(
      ({ _meta }) => !isRecord(_meta) || !('reminder' in _meta) || _meta.reminder === true,
    ) &&
    (prompt !== '' || visible.some(({ type }) => visibleAttachments.includes(type)));
  if (!isValid) throw invalidPrompt('Invalid hidden prompt attachments');
  return { prompt, promptReminders };
}

/** Returns the files that the prompt links to. */
export function parseRemoteAttachmentBlocks(params: unknown): AttachmentLink[] {
  return readBlocks(params)
    .filter(({ type }) => type === 'resource_link')
    .map((block) => {
      const [name, uri, mimeType] = [block.name, block.uri, block.mimeType].map((value) =>
        typeof value === 'string' ? value.trim() : '',
      ) as [string, string, string];
      if (uri === '' || isUnsafePath(uri)) {
        const label = name || (typeof block.uri === 'string' ? block.uri : '');
        throw invalidPrompt(`resource_link attachment uri is unusable: ${label}`);
      }
      return { name: name || uri.split('/').at(-1)!, uri, ...(mimeType && { mimeType }) };
    });
}

/** Returns whether the address could lead out of the folder that it is resolved in. */
function isUnsafePath(uri: string): boolean {
  let decoded: string;
  try {
    decoded = decodeURIComponent(uri);
  } catch {
    return true;
  }
  return decoded.includes('\0') || decoded.split(/[/\\]/).includes('..');
}

/** The other device marks a block as hidden in its `_meta`. */
function isHidden({ type, _meta }: Record<string, unknown>): boolean {
  return (type === undefined || type === 'text') && isRecord(_meta) && _meta.hidden === true;
}

function readBlocks(params: unknown): Record<string, unknown>[] {
  const prompt = isRecord(params) ? params.prompt : undefined;
  return Array.isArray(prompt) ? prompt.filter(isRecord) : [];
}

function invalidPrompt(message: string): DesktopSessionSdkError {
  return new DesktopSessionSdkError('INVALID_ARGUMENT', 'INVALID_REQUEST', message);
}
