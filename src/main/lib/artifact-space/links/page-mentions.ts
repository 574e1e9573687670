import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import type { FlagSource } from '#main/lib/remote-config/page-flags.ts';
import type {
  PageMentionMetadata,
  PageMentionTarget,
} from '#shared/artifact-space/page-mentions.ts';
import { eventStream } from '#shared/async/event-stream.ts';
import { artifactQueryErrorFields } from '../local/query-diagnostics.ts';
import type { PageMentionApiClient, PageMentionContext } from './page-mention-client.ts';

const log = createCategoryLogger('ArtifactSpace');
const cacheLifetimeMs = 60_000;

type Answer = PageMentionMetadata | null;

interface Deps {
  client: Pick<PageMentionApiClient, 'requestMetadata'>;
  gate: FlagSource<boolean>;
  /** `key` differs between identities. */
  capture: () => PageMentionContext & { key: string };
}

/** Describes mentioned pages. Answers and failures are kept briefly, because scrolling shows a link many times. */
export class PageMentions {
  readonly #deps: Deps;
  readonly #answers = new Map<string, Promise<Answer>>();

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  /** Yields the page's metadata, or null if there is none, and again whenever the feature is switched. */
  async *observe(target: PageMentionTarget, signal?: AbortSignal): AsyncGenerator<Answer, void> {
    const { gate, capture } = this.#deps;
    const context = capture();
    const changes = eventStream<void>(gate.onChange, signal);
    do yield gate.get() ? await this.#read(target, context) : null;
    while (!(await changes.next()).done);
  }

  async #read(target: PageMentionTarget, context: ReturnType<Deps['capture']>): Promise<Answer> {
    const key = JSON.stringify([context.key, target.appId, target.href]);
    let answer = this.#answers.get(key);
    if (!answer) {
      answer = this.#deps.client.requestMetadata(target, context).catch((error: unknown) => {
        log.info('Failed to describe a mentioned page', artifactQueryErrorFields(error));
        return null;
      });
      this.#answers.set(key, answer);
      setTimeout(() => this.#answers.delete(key), cacheLifetimeMs).unref();
    }
    const metadata = await answer;
    context.assertCurrent();
    return metadata;
  }
}
