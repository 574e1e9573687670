import { List, ListRow } from '#renderer/platform/design/list.tsx';
import { joinSentences } from '#renderer/platform/locale/format.ts';
import { t } from '#renderer/platform/locale/t.ts';
import type { SelectiveConfirmation } from '#shared/data-import/selective-requests.ts';
import { reviewDistribution, targetName } from './distribution-texts.ts';

/** Shows what each account will get. */
export function ReviewStep({ confirmation }: { confirmation: SelectiveConfirmation }) {
  const { view, distribution, memoryCopies } = confirmation;
  const current = view.targets.find(({ isCurrent }) => isCurrent);
  return (
    <>
      <List label={t('selectiveMigration.review.title')} isLabelHidden>
        {view.targets.map((target) => {
          const share = distribution.find(({ targetRef }) => targetRef === target.targetRef);
          if (!share) return null;
          const hidden = share.archivedChats + share.deletedTasks;
          return (
            <ListRow
              key={target.targetRef}
              title={targetName(target)}
              text={
                <>
                  {reviewDistribution(share, view.extensionLabel)}
                  {hidden > 0 && (
                    <span className="block">
                      {t('selectiveMigration.review.hidden', { count: hidden })}
                    </span>
                  )}
                </>
              }
            />
          );
        })}
      </List>
      <p className="-mt-5">
        {joinSentences([
          memoryCopies > 1 && t('selectiveMigration.review.memory'),
          current !== undefined &&
            t('selectiveMigration.review.settings', { name: targetName(current) }),
        ])}
      </p>
    </>
  );
}
