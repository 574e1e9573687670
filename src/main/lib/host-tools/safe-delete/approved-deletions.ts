import type { DefaultRuntimeInteractionCoordinator } from '#main/lib/permissions/interactions/interaction-coordinator.ts';
import type { Dispose } from '#shared/async/disposable.ts';

/** Remembers what the user has just approved on the tool's ordinary card, so that the tool need not ask again. */
export class ApprovedDeletions {
  readonly #pathsByConversation = new Map<string, Set<string>>();

  follow({ onSettled }: Pick<DefaultRuntimeInteractionCoordinator, 'onSettled'>): Dispose {
    return onSettled(({ interaction, resolution }) => {
      const { semanticKind, subChatId, toolInput } = interaction;
      if (semanticKind !== 'deletion' || !resolution.approved) return;
      const paths = this.#pathsByConversation.get(subChatId) ?? new Set();
      for (const file of [toolInput.paths].flat()) paths.add(String(file));
      this.#pathsByConversation.set(subChatId, paths);
    });
  }

  /** Returns whether the user has approved all the paths. Each approval counts for one deletion. */
  take(subChatId: string, paths: readonly string[]): boolean {
    const approved = this.#pathsByConversation.get(subChatId);
    this.#pathsByConversation.delete(subChatId);
    return approved !== undefined && paths.every((file) => approved.has(file));
  }
}

export const approvedDeletions = new ApprovedDeletions();
