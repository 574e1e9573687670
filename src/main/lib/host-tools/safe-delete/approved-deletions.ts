import { ConversationMap } from '#main/lib/permissions/conversation-map.ts';
import type { DefaultRuntimeInteractionCoordinator } from '#main/lib/permissions/interactions/interaction-coordinator.ts';
import type { Dispose } from '#shared/async/disposable.ts';

/** Remembers what the user has just approved on the tool's ordinary card, so that the tool need not ask again. */
export class ApprovedDeletions {
  readonly #paths = new ConversationMap<Set<string>>();

  follow({ onSettled }: Pick<DefaultRuntimeInteractionCoordinator, 'onSettled'>): Dispose {
    return onSettled(({ interaction, resolution }) => {
      const { semanticKind, subChatId, toolInput } = interaction;
      if (semanticKind !== 'deletion' || !resolution.approved) return;
      const paths = this.#paths.get(subChatId) ?? new Set();
      for (const file of [toolInput.paths].flat()) paths.add(String(file));
      this.#paths.set(subChatId, paths);
    });
  }

  /** Returns whether the user has approved all the paths. Each approval counts for one deletion. */
  take(subChatId: string, paths: readonly string[]): boolean {
    const approved = this.#paths.get(subChatId);
    this.#paths.delete(subChatId);
    return approved !== undefined && paths.every((file) => approved.has(file));
  }
}

export const approvedDeletions = new ApprovedDeletions();
