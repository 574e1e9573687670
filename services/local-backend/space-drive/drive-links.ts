import * as z from 'zod';
import type { DriveUploadTarget } from '#shared/spaces/drive.ts';
import type { Call } from '../core/call.ts';
import type { TokenSigner } from '../sign-in/token-signer.ts';

export const DRIVE_LINKS_PATH = '/api/drive/v1/files';

const lifetimeSeconds = 15 * 60;
/** A large file on a slow line takes long, and its client asks for new targets only after a failure. */
const uploadLifetimeSeconds = 6 * 60 * 60;

const grantSchema = z.discriminatedUnion('aud', [
  z.object({
    aud: z.literal('drive-download'),
    identity: z.string(),
    space: z.string(),
    entry: z.string(),
    blob: z.string(),
    exp: z.number(),
  }),
  z.object({
    aud: z.literal('drive-upload'),
    identity: z.string(),
    space: z.string(),
    upload: z.string(),
    part: z.int(),
    exp: z.number(),
  }),
]);

type Grant = z.infer<typeof grantSchema>;
type GrantOf<Audience extends Grant['aud']> = Extract<Grant, { aud: Audience }>;

/**
 * Creates and reads the addresses by which a member loads or sends the bytes of one file without a token. Whoever
 * serves them checks the membership again.
 */
export class DriveLinks {
  readonly #signer: TokenSigner;

  constructor(signer: TokenSigner) {
    this.#signer = signer;
  }

  createDownload({ url }: Call, grant: Omit<GrantOf<'drive-download'>, 'aud' | 'exp'>) {
    const address = this.#sign(url, { ...grant, aud: 'drive-download' }, lifetimeSeconds);
    return { url: address, url_expires_in: lifetimeSeconds };
  }

  createUpload(
    { url }: Call,
    grant: Omit<GrantOf<'drive-upload'>, 'aud' | 'exp'>,
  ): DriveUploadTarget {
    const address = this.#sign(url, { ...grant, aud: 'drive-upload' }, uploadLifetimeSeconds);
    return { method: 'PUT', url: address, headers: {} };
  }

  /** Returns undefined for an address that has expired, was changed, or is for something else. */
  read<Audience extends Grant['aud']>(
    { params }: Call,
    audience: Audience,
  ): GrantOf<Audience> | undefined {
    const { data: grant } = grantSchema.safeParse(this.#signer.read(params.token ?? ''));
    const isValid = grant?.aud === audience && grant.exp * 1000 > Date.now();
    return isValid ? (grant as GrantOf<Audience>) : undefined;
  }

  #sign({ origin }: URL, grant: object, seconds: number): string {
    const exp = Math.floor(Date.now() / 1000) + seconds;
    return `${origin}${DRIVE_LINKS_PATH}/${this.#signer.sign({ ...grant, exp })}`;
  }
}
