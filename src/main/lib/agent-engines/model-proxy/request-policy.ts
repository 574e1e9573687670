import type { IncomingHttpHeaders } from 'node:http';
import { CodedError, type ErrorCode } from '#shared/errors.ts';

/** A refusal that the proxy answers to the engine with its status. */
export class ModelProxyRequestError extends CodedError {
  readonly status: number;

  /** The code may also be that of a system call. */
  constructor(status: number, code: string, message: string) {
    super(code as ErrorCode, { message });
    this.status = status;
  }
}

const loopbackHosts = ['127.0.0.1', 'localhost', '[::1]'];
const geminiPath = /\/models\/([^/]*):(generateContent|streamGenerateContent)$/;
const maxGeminiModelLength = 512;

/** Throws if a web page of another origin has sent the request. */
export function validateRequestPolicy({ headers }: { headers: IncomingHttpHeaders }): void {
  const { origin } = headers;
  if (!origin || (URL.canParse(origin) && loopbackHosts.includes(new URL(origin).hostname))) return;
  throw new ModelProxyRequestError(
    403,
    'CROSS_ORIGIN_REQUEST_REJECTED',
    'Cross-origin model proxy request is not allowed',
  );
}

/** Returns the key from wherever the client's model API puts it. */
export function readLocalKey(headers: IncomingHttpHeaders, url: URL): string {
  const bearer = /^Bearer (.+)$/i.exec(headers.authorization ?? '')?.[1];
  const key = bearer ?? headers['x-api-key'] ?? headers['x-goog-api-key'];
  return String(key ?? url.searchParams.get('key') ?? '');
}

/** Returns undefined for any other path. Throws if the model's name could change the upstream URL. */
export function parseGeminiModelRequest(
  path: string,
): { model: string; stream: boolean } | undefined {
  const [, segment, method] = geminiPath.exec(path) ?? [];
  if (segment === undefined) return undefined;
  const model = decodeOrEmpty(segment);
  const hasBadCharacter = /[^!-~\u0080-\uffff]|[?#]/.test(model);
  if (!model || model.length > maxGeminiModelLength || hasBadCharacter) {
    throw new ModelProxyRequestError(
      400,
      'INVALID_MODEL_REQUEST',
      'Invalid Gemini model identifier',
    );
  }
  return { model, stream: method === 'streamGenerateContent' };
}

function decodeOrEmpty(segment: string): string {
  try {
    return decodeURIComponent(segment);
  } catch {
    return '';
  }
}
