import * as z from 'zod';
import {
  assertLocalIdentityScope,
  captureDataOwner,
  getChatIdentityScope,
} from '#main/auth/identity/scope.ts';
import { getNetworkRuntime } from '#main/lib/network/network-runtime.ts';
import { withDeadline } from '#shared/async/deadline.ts';
import { CodedError } from '#shared/errors.ts';
import { EnterprisePluginSubmissionError } from './submission-error.ts';

const credentialsSchema = z.object({
  upload_id: z.string().min(1),
  object_key: z.string().min(1),
  bucket_endpoint: z.string().min(1),
  /** The fields that the storage expects before the file, in this order. */
  form_data: z.record(z.string(), z.string()),
});

/** Permits the upload of one package to the object storage. */
export type UploadCredentials = z.infer<typeof credentialsSchema>;

interface Deps {
  fetchImpl?: typeof globalThis.fetch;
  timeoutMs?: number;
}

const defaultTimeoutMs = 120_000;

/** The object storage refused a package. */
export class EnterpriseJupaUploadError extends CodedError {
  readonly status: number;

  constructor(status: number) {
    super('ENTERPRISE_UPLOAD_FAILED', { details: { httpStatus: String(status) } });
    this.status = status;
  }
}

/** Throws if the service has left out a field that the upload needs. */
export function parseUploadCredentials(response: unknown): UploadCredentials {
  const { data } = credentialsSchema.safeParse(response);
  if (data) return data;
  throw invalidCredentials();
}

/** Uploads packages to the object storage of a market. */
export class EnterpriseJupaUploadProvider {
  readonly #deps: Deps;

  constructor(deps: Deps = {}) {
    this.#deps = deps;
  }

  /** Throws before anything is sent if the address is not encrypted. */
  async upload(
    credentials: Pick<UploadCredentials, 'bucket_endpoint' | 'form_data'>,
    zipBuffer: Buffer,
    fileName: string,
  ): Promise<void> {
    const { fetchImpl = getNetworkRuntime().getFetch(), timeoutMs = defaultTimeoutMs } = this.#deps;
    if (!isUploadAddress(credentials.bucket_endpoint)) throw invalidCredentials();
    const scope = captureDataOwner(getChatIdentityScope());
    const body = new FormData();
    for (const [name, value] of Object.entries(credentials.form_data)) body.append(name, value);
    const file = new Blob([new Uint8Array(zipBuffer)], { type: 'application/zip' });
    body.append('file', file, fileName);
    // The network runtime sends bytes, so the form is encoded here.
    const form = new Response(body);
    const headers = { 'content-type': form.headers.get('content-type')! };
    const bytes = new Uint8Array(await form.arrayBuffer());
    const response = await withDeadline(timeoutMs, (signal) =>
      fetchImpl(credentials.bucket_endpoint, { method: 'POST', headers, body: bytes, signal }),
    );
    if (scope) assertLocalIdentityScope(scope);
    await response.body?.cancel();
    if (!response.ok) throw new EnterpriseJupaUploadError(response.status);
  }
}

export const enterpriseJupaUploadProvider = new EnterpriseJupaUploadProvider();

function invalidCredentials(): EnterprisePluginSubmissionError {
  const stage = 'upload_credentials';
  return new EnterprisePluginSubmissionError('invalid_submission_response', { stage });
}

/** A package may hold an organisation's own knowledge, so it leaves the computer only encrypted. */
function isUploadAddress(address: string): boolean {
  if (!URL.canParse(address)) return false;
  const { protocol, hostname } = new URL(address);
  return protocol === 'https:' || ['localhost', '127.0.0.1'].includes(hostname);
}
