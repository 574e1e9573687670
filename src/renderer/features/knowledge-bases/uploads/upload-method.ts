import type { UploadConfig } from '#shared/knowledge-bases/records.ts';
import { UploadError } from './upload-error.ts';

export interface UploadDecision {
  method: 'multipart' | 'presign';
  sourceType: string;
  mimeType: string;
}

/** An archive is unpacked before its files are uploaded. */
const alwaysAccepted = { extensions: ['.zip'], mimeTypes: ['application/zip'] };

/** Returns the extension in lower case with its dot, or an empty text. */
export function extensionOf(name: string): string {
  return /[^./\\](\.[^./\\]+)$/.exec(name)?.[1]?.toLowerCase() ?? '';
}

/** Returns the list of extensions and types that the file picker offers. */
export function buildUploadAccept({ uploadMethods, fileTypes }: UploadConfig): string {
  const available = new Set(
    uploadMethods.filter((each) => each.available).map(({ method }) => method),
  );
  const types = fileTypes.filter((type) => type.uploadMethods.some((each) => available.has(each)));
  const extensions = types.flatMap((type) => type.extensions).map(toDotted);
  const mimeTypes = types.flatMap((type) =>
    type.mimeTypes.map((each) => each.trim().toLowerCase()),
  );
  const accepted = new Set([
    ...extensions,
    ...alwaysAccepted.extensions,
    ...mimeTypes.filter(Boolean),
    ...alwaysAccepted.mimeTypes,
  ]);
  return [...accepted].join(',');
}

function toDotted(extension: string): string {
  const name = extension.trim().toLowerCase();
  return name.startsWith('.') ? name : `.${name}`;
}

/** Chooses how a file is uploaded: in one request if its limit allows, and otherwise to the object storage. */
export function validateKnowledgeBaseUpload(
  file: Pick<File, 'name' | 'size' | 'type'>,
  { uploadMethods, fileTypes }: UploadConfig,
): UploadDecision {
  const extension = extensionOf(file.name);
  const type = fileTypes.find(({ extensions }) => extensions.map(toDotted).includes(extension));
  if (!type) {
    throw new UploadError(
      'unsupported',
      `Unsupported knowledge base file type: ${extension || 'no extension'}`,
    );
  }
  const usable = uploadMethods.filter(
    ({ method, available }) => available && type.uploadMethods.includes(method),
  );
  const mimeType = file.type || (type.mimeTypes[0] ?? 'application/octet-stream');
  for (const method of ['multipart', 'presign'] as const) {
    const limit = usable.find((each) => each.method === method)?.maxSizeBytes;
    if (limit !== undefined && file.size <= limit) {
      return { method, sourceType: type.sourceType, mimeType };
    }
  }
  const limit = Math.max(0, ...usable.map(({ maxSizeBytes }) => maxSizeBytes));
  if (limit > 0 && file.size > limit) {
    const message = `Knowledge base file size exceeds upload limit: ${file.name}`;
    throw new UploadError('too-large', message);
  }
  const message = `No available upload method for knowledge base file: ${file.name}`;
  throw new UploadError('unavailable', message);
}
