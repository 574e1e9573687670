import { ConversationMap } from '#main/lib/permissions/conversation-map.ts';
import { isPathInside } from '#platform/system/path-inside.ts';
import { type AccessOperation, isReading } from './access-request.ts';

export interface AccessGrant {
  /** The real path at the time of the approval. */
  path: string;
  access: 'readonly' | 'readwrite';
}

/** Holds the paths that the user has approved for the rest of a conversation. */
export class SessionGrantStore {
  readonly #grants = new ConversationMap<AccessGrant[]>();
  readonly #coversContents: boolean;

  /** Without `coversContents`, an approval answers only requests for the very same path. */
  constructor({ coversContents }: { coversContents: boolean }) {
    this.#coversContents = coversContents;
  }

  add(subChatId: string, grant: AccessGrant): void {
    this.#grants.set(subChatId, [...this.list(subChatId), grant]);
  }

  list(subChatId: string): readonly AccessGrant[] {
    return this.#grants.get(subChatId) ?? [];
  }

  getWritableCapabilities(subChatId: string): AccessGrant[] {
    return this.list(subChatId).filter(({ access }) => access === 'readwrite');
  }

  canReuse(subChatId: string, target: string, operation: AccessOperation): boolean {
    return this.list(subChatId).some(
      ({ path, access }) =>
        (access === 'readwrite' || isReading(operation)) &&
        (this.#coversContents ? isPathInside(path, target) : path === target),
    );
  }

  clear(subChatId: string): void {
    this.#grants.delete(subChatId);
  }
}
