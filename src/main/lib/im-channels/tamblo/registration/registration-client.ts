import * as z from 'zod';
import { CodedError, errorMessage } from '#shared/errors.ts';
import { postJSON } from '../api/post-json.ts';
import { resolveTambloGlobalEnvironment } from '../variants/global-environment.ts';
import { findRegistrationServer } from './registration-server.ts';

const seconds = z.number().positive().optional().catch(undefined);
const text = z.string().min(1).optional().catch(undefined);

const initSchema = z.object({ nonce: z.string().min(1) });

const beginSchema = z.object({
  device_code: z.string().min(1),
  verification_uri_complete: z.url({ protocol: /^https?$/ }),
  /** Leads to a page for computers. */
  pc_verification_uri_complete: z
    .url({ protocol: /^https?$/ })
    .optional()
    .catch(undefined),
  interval: seconds,
  expires_in: seconds,
});

const pollSchema = z.object({
  client_id: text,
  client_secret: text,
  /** "authorization_pending" and "slow_down" until the user has answered. */
  error: text,
});

export type TambloRegistration = z.infer<typeof beginSchema>;
export type TambloRegistrationAnswer = z.infer<typeof pollSchema>;

/** The seconds between two questions, and until a code expires, if the platform names none. */
export const registrationDefaults = { interval: 5, expiresIn: 7200 };

/** Lets a user create an application by scanning a code, at one edition of the platform. */
export class TambloRegistrationClient {
  readonly #getBaseUrl: () => string;

  constructor(getBaseUrl: () => string) {
    this.#getBaseUrl = getBaseUrl;
  }

  /** `source` names this product. */
  async init(source: string): Promise<{ nonce: string }> {
    return initSchema.parse(await this.#post('init', { source }));
  }

  async begin(nonce: string): Promise<TambloRegistration> {
    return beginSchema.parse(await this.#post('begin', { nonce }));
  }

  async poll(deviceCode: string): Promise<TambloRegistrationAnswer> {
    return pollSchema.parse(await this.#post('poll', { device_code: deviceCode }));
  }

  #post(step: 'init' | 'begin' | 'poll', body: Record<string, string>): Promise<unknown> {
    return postJSON(`${this.#getBaseUrl()}/app/registration/${step}`, body, step);
  }
}

export const registrationSource = 'NUVIK_WORK';

export const openRegistration = new TambloRegistrationClient(() => {
  const server = findRegistrationServer();
  if (!server) throw new CodedError('TAMBLO_SERVERS_UNKNOWN');
  return server;
});
export const globalRegistration = new TambloRegistrationClient(
  () => resolveTambloGlobalEnvironment().registrationBaseUrl,
);

export const tambloRegistrationInit = (source: string) => openRegistration.init(source);
export const tambloRegistrationBegin = (nonce: string) => openRegistration.begin(nonce);
export const tambloRegistrationPoll = (deviceCode: string) => openRegistration.poll(deviceCode);

/** Starts a registration at the international edition. Failures are part of the answer. */
export async function startRegistration(): Promise<{
  success: boolean;
  verificationUrl?: string;
  deviceCode?: string;
  interval?: number;
  expireIn?: number;
  error?: string;
}> {
  try {
    const { nonce } = await globalRegistration.init(registrationSource);
    const begun = await globalRegistration.begin(nonce);
    return {
      success: true,
      verificationUrl: begun.verification_uri_complete,
      deviceCode: begun.device_code,
      interval: begun.interval ?? registrationDefaults.interval,
      expireIn: begun.expires_in ?? registrationDefaults.expiresIn,
    };
  } catch (error) {
    return { success: false, error: errorMessage(error) };
  }
}

export const pollRegistration = (deviceCode: string) => globalRegistration.poll(deviceCode);
