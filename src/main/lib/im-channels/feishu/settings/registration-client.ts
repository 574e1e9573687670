import { isRecord, parseJson } from '#shared/json.ts';
import { type FeishuAddresses, type FeishuBrand, getFeishuAddresses } from '../api/addresses.ts';

export interface RegistrationAnswer {
  client_id?: string;
  client_secret?: string;
  user_info?: { tenant_brand?: string };
  error?: string;
}

export interface BegunRegistration {
  verification_uri_complete: string;
  device_code: string;
  interval?: number;
  expire_in?: number;
  expires_in?: number;
}

interface Options {
  getAddresses?: (brand: FeishuBrand) => Pick<FeishuAddresses, 'accounts'>;
  fetch?: typeof globalThis.fetch;
}

const requestTimeoutMs = 15_000;

/** Creates an application of the platform for a user who scans a code. Its functions can be passed on alone. */
export class FeishuRegistrationClient {
  readonly #options: Options;

  constructor(options: Options = {}) {
    this.#options = options;
  }

  feishuRegistrationInit = async (
    brand: string,
  ): Promise<{ supported_auth_methods: readonly string[] }> => {
    const answer = await this.#request(brand, { action: 'init' });
    const methods = answer.supported_auth_methods;
    return { supported_auth_methods: Array.isArray(methods) ? methods.map(String) : [] };
  };

  feishuRegistrationBegin = async (brand: string): Promise<BegunRegistration> => {
    const answer = await this.#request(brand, {
      action: 'begin',
      archetype: 'PersonalAgent',
      auth_method: 'client_secret',
      request_user_info: 'open_id',
    });
    const { verification_uri_complete: url, device_code: code } = answer;
    if (typeof url !== 'string' || typeof code !== 'string') {
      throw new Error(`The registration could not begin: ${String(answer.error)}`);
    }
    return answer as unknown as BegunRegistration;
  };

  /** Returns `error: "authorization_pending"` while the user has not answered. */
  feishuRegistrationPoll = async (deviceCode: string, brand: string): Promise<RegistrationAnswer> =>
    this.#request(brand, { action: 'poll', device_code: deviceCode });

  async #request(brand: string, fields: Record<string, string>): Promise<Record<string, unknown>> {
    const { getAddresses = getFeishuAddresses, fetch = globalThis.fetch } = this.#options;
    const { accounts } = getAddresses(brand === 'lark' ? 'lark' : 'feishu');
    const response = await fetch(`${accounts}/oauth/v1/app/registration`, {
      method: 'POST',
      body: new URLSearchParams(fields),
      redirect: 'error',
      signal: AbortSignal.timeout(requestTimeoutMs),
    });
    // A pending authorization is answered with the status 400.
    const answer = parseJson(await response.text());
    if (!isRecord(answer)) throw new Error(`The registration service answered ${response.status}`);
    return answer;
  }
}
