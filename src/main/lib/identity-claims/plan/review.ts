import type {
  SelectiveCategory,
  SelectiveConfirmation,
} from '#shared/data-import/selective-requests.ts';
import type { SelectivePreview } from './preview.ts';

interface ReviewDeps {
  /** Returns the draft, brought up to date with the source. Throws if it is no longer open. */
  refreshForConfirmation: (previewId: string) => Promise<SelectivePreview>;
  onReviewMeasured?: (measurement: { totalMs: number; succeeded: boolean }) => void;
}

/** Sums up a draft for the user, who then confirms it. */
export class SelectiveMigrationReview {
  readonly #deps: ReviewDeps;

  constructor(deps: ReviewDeps) {
    this.#deps = deps;
  }

  async review(previewId: string): Promise<SelectiveConfirmation> {
    const startedAt = performance.now();
    let succeeded = false;
    try {
      const preview = await this.#deps.refreshForConfirmation(previewId);
      const view = preview.view();
      const distribution = view.distribution.map((share) => {
        const own = preview.entries.filter(
          ({ category, id }) => preview.targetOf(category, id) === share.targetRef,
        );
        const hidden = (category: SelectiveCategory) =>
          own.filter((entry) => entry.category === category && (entry.archived || entry.deleted));
        return {
          ...share,
          archivedChats: hidden('chats').length,
          deletedTasks: hidden('tasks').length,
        };
      });
      succeeded = true;
      const memoryCopies = new Set(preview.targets.targets.values()).size;
      return { view, memoryCopies, distribution };
    } finally {
      this.#report({ totalMs: performance.now() - startedAt, succeeded });
    }
  }

  #report(measurement: { totalMs: number; succeeded: boolean }): void {
    try {
      this.#deps.onReviewMeasured?.(measurement);
    } catch {
      // A measurement must not stop the review.
    }
  }
}
