import type { AssistantProfile } from '#shared/spaces/assistant.ts';
import { SpaceApiError } from '#shared/spaces/errors.ts';
import { type AssistantClient, type AssistantInput, isReady } from './assistant-client.ts';

const maxNameLength = 40;

/** Creates the personal assistant once, however often it is asked to and however often a request fails. */
export class PersonalAssistantInitializer {
  readonly #client: Pick<AssistantClient, 'profile' | 'initialize'>;
  readonly #createKey: () => string;
  /** Repeated unchanged until the assistant is ready, so that a lost answer creates no second one. */
  #attempt: { input: AssistantInput; key: string } | undefined;
  #flight: Promise<AssistantProfile> | undefined;

  constructor(
    client: Pick<AssistantClient, 'profile' | 'initialize'>,
    createKey: () => string = () => crypto.randomUUID(),
  ) {
    this.#client = client;
    this.#createKey = createKey;
  }

  /** True while a request may have to be repeated, and the input of the next call is therefore ignored. */
  get retained(): boolean {
    return this.#attempt !== undefined;
  }

  /** Returns the profile after the attempt. Concurrent calls share one request. */
  initialize({ name, userTitle }: AssistantInput): Promise<AssistantProfile> {
    if (this.#flight) return this.#flight;
    const input = { name: normalize(name), userTitle: normalize(userTitle) };
    this.#attempt ??= { input, key: this.#createKey() };
    this.#flight = this.#run(this.#attempt).finally(() => (this.#flight = undefined));
    return this.#flight;
  }

  async #run({ input, key }: { input: AssistantInput; key: string }): Promise<AssistantProfile> {
    const before = await this.#client.profile();
    const isFinal = before.status === 'FAILED' && !before.failure?.retryable;
    if (isReady(before) || before.status === 'INITIALIZING' || isFinal) return this.#note(before);
    try {
      return this.#note(await this.#client.initialize(input, key));
    } catch (error) {
      const now = await this.#client.profile().catch(() => undefined);
      if (now && (isReady(now) || now.status === 'INITIALIZING')) return this.#note(now);
      if (error instanceof SpaceApiError && error.status === 400) this.#attempt = undefined;
      throw error;
    }
  }

  #note(profile: AssistantProfile): AssistantProfile {
    if (isReady(profile)) this.#attempt = undefined;
    return profile;
  }
}

function normalize(text: string): string {
  return text.normalize().replaceAll(/\s+/g, ' ').trim().slice(0, maxNameLength).trim();
}
