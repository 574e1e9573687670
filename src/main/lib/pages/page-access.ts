import { t } from '#main/lib/desktop/language.ts';
import {
  accessModeOf,
  type AccessSelection,
  pagesPublishAccessSelectionSchema,
  ssoPolicySchema,
  toSsoPolicy,
} from '#shared/pages/access.ts';
import { PageServiceError } from './errors.ts';
import { pagePath, type PagesClient, parseAnswer, type PublishCredential } from './pages-client.ts';

/** Reads and sets who may open a page. */
export class PageAccess {
  readonly #client: PagesClient;

  constructor({ client }: { client: PagesClient }) {
    this.#client = client;
  }

  async write(
    credential: PublishCredential,
    domain: string,
    selection: AccessSelection,
    signal?: AbortSignal,
  ): Promise<void> {
    const options = { baseUrl: credential.duxo_url, body: toSsoPolicy(selection), signal };
    await this.#client.credentialRequest(credential, 'PUT', pagePath(domain, '/sso'), options);
  }

  /** Opens the page to everyone. Call it only when the user has chosen that. */
  async ensurePublicPageAccess(
    credential: PublishCredential,
    domain: string,
    signal?: AbortSignal,
    repairing = false,
  ): Promise<void> {
    if (await this.#isPublic(credential, domain, signal)) return;
    await this.write(credential, domain, { accessMode: 'anyone', accessMembers: [] }, signal);
    if (await this.#isPublic(credential, domain, signal)) return;
    const message = repairing
      ? 'Public page access could not be confirmed'
      : 'Page was deployed but public access could not be confirmed';
    throw new PageServiceError(message, 502);
  }

  async #isPublic(credential: PublishCredential, domain: string, signal?: AbortSignal) {
    const options = { baseUrl: credential.duxo_url, signal };
    const path = pagePath(domain, '/sso');
    const policy = await this.#client.credentialRequest(credential, 'GET', path, options);
    return accessModeOf(parseAnswer(ssoPolicySchema, policy, 'access policy')) === 'anyone';
  }
}

/** Tells an agent that publishes by itself, as in a cloud task, who may open the page. */
export function appendPagesPublishAccessPolicy(prompt: string, selection?: unknown): string {
  if (selection === undefined || selection === null) return prompt;
  const policy = toSsoPolicy(pagesPublishAccessSelectionSchema.parse(selection));
  // The escapes keep a member's id from closing the block.
  const json = JSON.stringify(policy).replaceAll(
    /[<>&`]/g,
    (character) => `\\u${character.charCodeAt(0).toString(16).padStart(4, '0')}`,
  );
  const tag = 'page-publish-access-policy';
  return `${prompt}\n\n${t('pages.publish.accessPolicyPrompt')}\n<${tag}>\n${json}\n</${tag}>`;
}
