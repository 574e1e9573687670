import * as z from 'zod';
import { createServiceClient, type ServiceClientOptions } from '#main/auth/api/service-client.ts';
import type {
  PageMentionMetadata,
  PageMentionTarget,
} from '#shared/artifact-space/page-mentions.ts';
import { CodedError } from '#shared/errors.ts';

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

interface Options extends Pick<ServiceClientOptions, 'createSession'> {
  /** Returns whether the address belongs to an application that the user may mention. */
  validateTarget: (target: PageMentionTarget) => boolean;
}

export class InvalidPageMentionMetadataError extends CodedError {
  constructor(message: string) {
    super('PAGE_MENTION_INVALID', { message });
  }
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
    const { validateTarget, createSession } = this.#options;
    const { apiBase: baseUrl, assertCurrent } = context;
    assertCurrent();
    if (!URL.canParse(target.href) || !validateTarget(target))
      throw new Error('Invalid page mention target');
    const client = createServiceClient({ baseUrl, timeoutMs: 8000, createSession });
    const json = { url: target.href };
    const { data } = await context.run(() =>
      client.send({ method: 'POST', path: PREVIEW_PATH, json, signal, assertCurrent }),
    );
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
