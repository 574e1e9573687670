import { randomUUID } from 'node:crypto';
import { readFile, stat } from 'node:fs/promises';
import * as z from 'zod';
import { assertIdentityFileAccess } from '#main/lib/data/workspaces/identity-file-access.ts';
import type { CertificateChoice } from '#shared/pages/records.ts';
import { PageServiceError } from './errors.ts';
import { type PagesClient, parseAnswer } from './pages-client.ts';

/** Stores a file and returns its object key. */
type Uploader = (path: string, content: Buffer) => Promise<string>;

const CUSTOM_HOSTNAME_CERTIFICATE_MAX_BYTES = 64 * 1024;

const hostnamesPath = 'custom-hostnames';
const hostnameListSchema = z.object({
  custom_hostnames: z.array(
    z.object({ hostname: z.string(), domain: z.string(), cname_target: z.string().optional() }),
  ),
  quota: z.object({ used: z.number().min(0), limit: z.number().min(0) }),
  capabilities: z.object({ can_create: z.boolean(), reason: z.string().optional() }),
});

/** Serves pages under host names of the user's own. */
export class CustomHostnames {
  readonly #client: PagesClient;

  constructor({ client }: { client: PagesClient }) {
    this.#client = client;
  }

  async list() {
    return unwrapCustomHostnameList(await this.#client.request(hostnamesPath));
  }

  async create(request: { domain: string; hostname: string; certificate: CertificateChoice }) {
    const credential = await this.#client.getPublishCredential();
    const post = (path: string, body: object) =>
      this.#client.credentialRequest(credential, 'POST', path, { body });
    const upload: Uploader = async (path, content) => {
      const answer = await post('uploads', { path, base64: content.toString('base64') });
      return parseAnswer(z.object({ key: z.string() }), answer, 'upload').key;
    };
    const certificate = await resolveCustomHostnameCertificate(upload, request.certificate);
    await post(hostnamesPath, { ...request, certificate });
  }

  async delete(hostname: string): Promise<void> {
    const path = `${hostnamesPath}/${encodeURIComponent(hostname)}`;
    await this.#client.credentialRequest(await this.#client.getPublishCredential(), 'DELETE', path);
  }
}

export function unwrapCustomHostnameList(body: unknown): z.infer<typeof hostnameListSchema> {
  return parseAnswer(hostnameListSchema, body, 'custom hostname list');
}

/** Uploads the chosen certificate and key, if any. Their bytes are overwritten before this returns. */
export async function resolveCustomHostnameCertificate(
  upload: Uploader,
  choice: CertificateChoice,
) {
  if (choice.type === 'free') return choice;
  let certificate: Buffer | undefined;
  let key: Buffer | undefined;
  try {
    certificate = await readCustomHostnamePem(choice.certificatePath, isCertificate);
    key = await readCustomHostnamePem(choice.privateKeyPath, isPrivateKey);
    if (certificate.length + key.length > CUSTOM_HOSTNAME_CERTIFICATE_MAX_BYTES) {
      throw certificateError('files are too large');
    }
    const folder = `/Uploads/custom-domain-certificates/${randomUUID()}`;
    const certificateUpload = upload(`${folder}/certificate.pem`, certificate);
    const keyUpload = upload(`${folder}/private-key.pem`, key);
    // Both uploads must have ended before their buffers are overwritten.
    await Promise.allSettled([certificateUpload, keyUpload]);
    return { type: 'upload', certificate: await certificateUpload, private_key: await keyUpload };
  } finally {
    certificate?.fill(0);
    key?.fill(0);
  }
}

async function readCustomHostnamePem(file: string, looksValid: (content: Buffer) => boolean) {
  const fits = (size: number): boolean => size > 0 && size <= CUSTOM_HOSTNAME_CERTIFICATE_MAX_BYTES;
  let content: Buffer | undefined;
  try {
    assertIdentityFileAccess(file);
    const stats = await stat(file);
    if (stats.isFile() && fits(stats.size)) content = await readFile(file);
  } catch {
    throw certificateError('file could not be read');
  }
  if (content && fits(content.length) && looksValid(content)) return content;
  content?.fill(0);
  throw certificateError('file is invalid');
}

function isCertificate(content: Buffer): boolean {
  return content.includes('-----BEGIN CERTIFICATE-----') && !isPrivateKey(content);
}

function isPrivateKey(content: Buffer): boolean {
  return content.includes('-----BEGIN ') && content.includes(' PRIVATE KEY-----');
}

function certificateError(problem: string): PageServiceError {
  const message = `Custom hostname certificate ${problem}`;
  return new PageServiceError(message, 400, 'custom-certificate-invalid');
}
