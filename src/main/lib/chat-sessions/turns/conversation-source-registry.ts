interface ConversationSource {
  expectedUserId?: string;
  chatId: string;
  subChatId: string;
  pageVisitId?: string;
  [field: string]: unknown;
}

interface ResolvedSource {
  pageVisitId: string | undefined;
  expectedUserId: string;
  /** Returns true while the source is still registered and its user is still signed in. */
  isSourceActive: () => boolean;
}

interface Deps {
  getCurrentUserId: () => string | undefined;
  createId: () => string;
}

const maxSources = 10_000;

/** Remembers which page visit sent a message, so that later steps of the turn can tell whether it is still active. */
export class ConversationSourceRegistry {
  readonly #deps: Deps;
  readonly #sources = new Map<string, Readonly<ConversationSource & { expectedUserId: string }>>();

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  /** Returns the id of the new source, or undefined if it does not belong to the current user. */
  capture(source: ConversationSource): string | undefined {
    const { expectedUserId } = source;
    if (!expectedUserId || expectedUserId !== this.#deps.getCurrentUserId()) return undefined;
    const [oldest = ''] = this.#sources.keys();
    if (this.#sources.size >= maxSources) this.#sources.delete(oldest);
    const id = this.#deps.createId();
    this.#sources.set(id, Object.freeze({ ...source, expectedUserId }));
    return id;
  }

  resolve(id: string | undefined, chatId: string, subChatId: string): ResolvedSource | undefined {
    if (id === undefined) return undefined;
    const source = this.#sources.get(id);
    if (source?.chatId !== chatId || source.subChatId !== subChatId) return undefined;
    const { pageVisitId, expectedUserId } = source;
    const isSourceActive = (): boolean =>
      this.#sources.get(id) === source && this.#deps.getCurrentUserId() === expectedUserId;
    return isSourceActive() ? { pageVisitId, expectedUserId, isSourceActive } : undefined;
  }

  invalidate(): void {
    this.#sources.clear();
  }
}
