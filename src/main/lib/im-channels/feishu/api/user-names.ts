import type { FeishuAnswer, FeishuApi } from './feishu-api.ts';

interface FeishuUser {
  name?: string;
  en_name?: string;
  i18n_name?: { zh_cn?: string; en_us?: string };
}

const contentType = 'application/json; charset=utf-8';

/** Looks up the names of users and remembers them. */
export class FeishuUserNames {
  readonly #api: FeishuApi;
  readonly #names = new Map<string, string>();

  constructor(api: FeishuApi) {
    this.#api = api;
  }

  /** Returns the user's name, or null if the application may not read it. */
  async get(openId: string): Promise<string | null> {
    const known = this.#names.get(openId);
    if (known) return known;
    const name =
      (await fetchUserNameViaBatch(this.#api, openId)) ??
      (await fetchUserNameViaSingleGet(this.#api, openId));
    if (name) this.#names.set(openId, name);
    return name;
  }
}

export async function fetchUserNameViaBatch(
  api: FeishuApi,
  openId: string,
): Promise<string | null> {
  try {
    const response = await api.call('/contact/v3/users/basic_batch?user_id_type=open_id', {
      method: 'POST',
      body: { user_ids: [openId] },
      contentType,
    });
    const answer = (await response.json()) as FeishuAnswer<{ users?: FeishuUser[] }>;
    if (answer.code !== 0) return reportRefusal(api, 'basic_batch API error', answer, openId);
    return displayNameOf(answer.data?.users?.[0]);
  } catch (error) {
    api.log.debug('basic_batch API call failed, will use fallback', error);
    return null;
  }
}

export async function fetchUserNameViaSingleGet(
  api: FeishuApi,
  openId: string,
): Promise<string | null> {
  try {
    const path = `/contact/v3/users/${encodeURIComponent(openId)}?user_id_type=open_id`;
    const answer = (await (await api.call(path)).json()) as FeishuAnswer<{ user?: FeishuUser }>;
    if (answer.code !== 0) return reportRefusal(api, 'Single-user GET API error', answer, openId);
    return displayNameOf(answer.data?.user);
  } catch (error) {
    api.log.debug('Single-user GET API call failed', error);
    return null;
  }
}

function displayNameOf(user: FeishuUser | undefined): string | null {
  const { i18n_name: localized, name, en_name: englishName } = user ?? {};
  return localized?.zh_cn || name || englishName || localized?.en_us || null;
}

function reportRefusal(
  { log }: FeishuApi,
  message: string,
  { code, msg }: FeishuAnswer,
  openId: string,
): null {
  log.warn(message, { code, msg: msg?.slice(0, 200), user: openId.slice(-8) });
  return null;
}
