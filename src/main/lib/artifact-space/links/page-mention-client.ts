import * as z from 'zod';
import { createApiSession } from '#main/auth/accounts.ts';
import type { NuvikWorkApiSession } from '#main/auth/api/api-session.ts';
import { createApiConfigFor } from '#main/lib/config/product-api/api-config.ts';
import type {
  PageMentionMetadata,
  PageMentionTarget,
} from '#shared/artifact-space/page-mentions.ts';

const PREVIEW_PATH = '/page-mentions/preview';
const ICON_PREFIX = '/page-mentions/icons/';

const responseSchema = z.object({
  name: z.string().trim().min(1),
  resource_type: z.string(),
  target_url: z.url(),
  icon: z.string().optional().catch(undefined),
});

export interface PageMentionContext {
  apiBase: string;
  assertCurrent: () => void;
  run: <Result>(callback: () => Result) => Result;
}

interface Options {
  /** Returns whether the address belongs to an application that the user may mention. */
  validateTarget: (target: PageMentionTarget) => boolean;
  createSession?: (context: PageMentionContext) => Pick<NuvikWorkApiSession, 'request'>;
}

export class InvalidPageMentionMetadataError extends Error {
  override readonly name = 'InvalidPageMentionMetadataError';
}

/** Asks the back end for the title and icon of an application's page. */
export class PageMentionApiClient {
  readonly #options: Options;

  constructor(options: Options) {
    this.#options = options;
  }

  async requestMetadata(
    target: PageMentionTarget,
    context: PageMentionContext,
    signal?: AbortSignal,
  ): Promise<PageMentionMetadata> {
    const { validateTarget, createSession = createDefaultSession } = this.#options;
    const check = (): void => {
      context.assertCurrent();
      signal?.throwIfAborted();
    };
    context.assertCurrent();
    if (!URL.canParse(target.href) || !validateTarget(target))
      throw new Error('Invalid page mention target');
    const request = { method: 'POST', path: PREVIEW_PATH, json: { url: target.href }, signal };
    const { data } = await context.run(() =>
      createSession(context).request(request, { beforeSend: check }),
    );
    check();
    const page = responseSchema.safeParse(data).data;
    const { origin } = new URL(context.apiBase);
    if (
      !page ||
      new URL(page.target_url).href !== new URL(target.href).href ||
      !validateTarget({ appId: target.appId, href: page.target_url }) ||
      !URL.canParse(page.icon ?? '', origin)
    ) {
      throw new InvalidPageMentionMetadataError(
        'The response does not describe the mentioned page',
      );
    }
    const icon = page.icon ? new URL(page.icon, origin) : undefined;
    return {
      title: page.name,
      resourceType: page.resource_type,
      ...(icon && isAcceptedIcon(icon, origin) && { iconUrl: icon.href }),
    };
  }
}

function isAcceptedIcon(icon: URL, apiOrigin: string): boolean {
  if (icon.username || icon.password) return false;
  return (
    icon.protocol === 'https:' ||
    (icon.protocol === 'http:' &&
      icon.origin === apiOrigin &&
      icon.pathname.startsWith(ICON_PREFIX))
  );
}

function createDefaultSession({ apiBase }: PageMentionContext): NuvikWorkApiSession {
  return createApiSession({
    ...createApiConfigFor(apiBase),
    timeoutMs: 8000,
    readRetry: { maxAttempts: 1, statuses: [], maxDelayMs: 0 },
  });
}
