import { isRecord } from '#shared/json.ts';

type AgentAttachmentSource = { type: 'path'; path: string } | { type: 'url'; url: string };

export interface AgentAttachmentInput {
  type: 'input_image' | 'input_file';
  source: AgentAttachmentSource;
  filename?: string;
}

const absolutePath = /^(?:\/|[A-Za-z]:[\\/]|\\\\)/;
const dataUrl = /^data:[^;,\s/]+\/[^;,\s/]+;base64,[A-Za-z0-9+/]*={0,2}$/;
const maxFilenameLength = 180;

/** Validates an attachment of an agent request. Throws a `TypeError` if it is invalid. */
export function normalizeAgentAttachmentInput(input: {
  type: AgentAttachmentInput['type'];
  source?: unknown;
  filename?: unknown;
}): AgentAttachmentInput {
  const { type, source, filename, ...rest } = input;
  if (Object.keys(rest).length > 0) throw new TypeError('Invalid attachment input fields');
  const normalized = { type, source: normalizeAgentAttachmentSource(source) };
  if (filename === undefined) return normalized;
  if (!isFilename(filename)) throw new TypeError('Invalid attachment filename');
  return { ...normalized, filename };
}

function normalizeAgentAttachmentSource(source: unknown): AgentAttachmentSource {
  if (!isRecord(source)) throw new TypeError('Invalid attachment source');
  if (Object.keys(source).length !== 2) throw new TypeError('Invalid attachment source fields');
  const { type, path, url } = source;
  if (type === 'path' && typeof path === 'string' && isAbsolutePath(path)) return { type, path };
  if (type === 'url' && typeof url === 'string' && isAttachmentUrl(url)) return { type, url };
  throw new TypeError(
    'Attachment source requires an absolute local path, HTTP(S) URL or Base64 Data URL',
  );
}

function isAbsolutePath(path: string): boolean {
  return absolutePath.test(path) && !path.includes('\0');
}

function isAttachmentUrl(url: string): boolean {
  if (url !== url.trim()) return false;
  return dataUrl.test(url) || ['http:', 'https:'].includes(new URL(url).protocol);
}

function isFilename(name: unknown): name is string {
  if (typeof name !== 'string' || name.trim() === '') return false;
  return name.length <= maxFilenameLength && !/[/\\]/.test(name) && !name.includes('\0');
}
