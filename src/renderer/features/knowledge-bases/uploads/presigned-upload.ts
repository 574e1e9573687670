import { isRecord } from '#shared/json.ts';
import { UploadError } from './upload-error.ts';

export interface PresignedUpload {
  uploadUrl: string;
  method: string;
  headers?: Record<string, unknown>;
  /** The object's address in the storage. */
  uri: string;
  expiresAt?: unknown;
}

export interface UploadProgress {
  loaded: number;
  total: number;
  /** From 0 to 1. */
  percent: number;
}

export interface SourceRegistration {
  uri: string;
  filename: string;
  mimeType?: string;
  size?: number;
  sha256?: string;
  title?: string;
  sourceType?: string;
  parentSourceId?: string;
  path?: string;
}

/** Reads where to send a file. The answer holds a signed address, so errors do not quote it. */
export function readPresignResponse(
  response: unknown,
  pageProtocol = window.location.protocol,
): PresignedUpload {
  const fields = isRecord(response) ? response : {};
  const { uri, headers, method } = fields;
  const uploadUrl = fields.uploadUrl ?? fields.upload_url;
  if (typeof uploadUrl !== 'string' || !uploadUrl || typeof uri !== 'string' || !uri) {
    const missing = typeof uploadUrl === 'string' && uploadUrl ? 'uri' : 'uploadUrl';
    throw new UploadError('transfer', `presign response missing uploadUrl/uri: ${missing}`);
  }
  const isSecurePage = pageProtocol === 'https:';
  return {
    uploadUrl: isSecurePage ? uploadUrl.replace(/^http:\/\//i, 'https://') : uploadUrl,
    method: typeof method === 'string' && method ? method : 'PUT',
    headers: isRecord(headers) ? headers : undefined,
    uri,
    expiresAt: fields.expiresAt ?? fields.expires_at,
  };
}

interface TransferOptions extends Pick<PresignedUpload, 'uploadUrl' | 'headers'> {
  method?: string;
  file: Blob;
  signal?: AbortSignal;
  onProgress?: (progress: UploadProgress) => void;
}

/** Sends a file to the object storage. `fetch` could not report the progress of an upload. */
export function uploadToPresignedUrl(options: TransferOptions): Promise<void> {
  const { uploadUrl, method = 'PUT', headers = {}, file, signal, onProgress } = options;
  return new Promise((resolve, reject) => {
    const fail = (message: string): void => reject(new UploadError('transfer', message));
    if (signal?.aborted) {
      fail('Jupa upload aborted');
      return;
    }
    const request = new XMLHttpRequest();
    const abort = (): void => request.abort();
    request.open(method, uploadUrl);
    for (const [name, value] of Object.entries(headers)) {
      if (value === undefined || value === null) continue;
      request.setRequestHeader(name, typeof value === 'string' ? value : JSON.stringify(value));
    }
    if (onProgress) {
      request.upload.addEventListener('progress', ({ lengthComputable, loaded, total }) => {
        if (lengthComputable) onProgress({ loaded, total, percent: total ? loaded / total : 0 });
      });
    }
    request.addEventListener('load', () => {
      const { status, statusText } = request;
      if (status >= 200 && status < 300) resolve();
      else fail(`Jupa upload failed: HTTP ${status} ${statusText}`);
    });
    request.addEventListener('error', () => fail('Jupa upload network error'));
    request.addEventListener('abort', () => fail('Jupa upload aborted'));
    request.addEventListener('loadend', () => signal?.removeEventListener('abort', abort));
    signal?.addEventListener('abort', abort, { once: true });
    request.send(file);
  });
}

type RegistrationInput = Omit<SourceRegistration, 'filename' | 'size'> & {
  fileName: string;
  fileSize?: number;
};

/** Builds the record that turns an uploaded object into a source. Missing values are left out. */
export function buildSourceRegistration(input: RegistrationInput): SourceRegistration {
  const { uri, fileName, fileSize, ...optional } = input;
  const given = Object.entries({ ...optional, size: fileSize }).filter(
    ([, value]) => value !== undefined && value !== '',
  );
  return { uri, filename: fileName, ...Object.fromEntries(given) };
}
