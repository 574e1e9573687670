import { useMutation, useQuery } from '@tanstack/react-query';
import { useState } from 'react';
import { Button } from '#renderer/platform/design/button.tsx';
import { Dialog } from '#renderer/platform/design/dialog.tsx';
import { List, ListRow } from '#renderer/platform/design/list.tsx';
import { Notice } from '#renderer/platform/design/notice.tsx';
import { Status, type StatusTone } from '#renderer/platform/design/status.tsx';
import { useRpc } from '#renderer/platform/identity/page-context.ts';
import { t } from '#renderer/platform/locale/t.ts';
import { showExtensionFailure } from '#renderer/platform/market/extension-failures.ts';
import { useLocalized } from '#renderer/platform/market/localized.ts';
import type { SkillSubmission } from '#shared/extension-market/skill-records.ts';
import { lookupTable } from '#shared/lookup-table.ts';

type SubmissionState = 'published' | 'reviewing' | 'rejected' | 'withdrawn';

/** Markets name the same states differently. */
const states = lookupTable<SubmissionState>({
  published: 'published',
  approved: 'published',
  online: 'published',
  rejected: 'rejected',
  withdrawn: 'withdrawn',
  offline: 'withdrawn',
});

const tones: Record<SubmissionState, StatusTone> = {
  published: 'ok',
  reviewing: 'warning',
  rejected: 'error',
  withdrawn: 'off',
};

const stateOf = ({ status }: SkillSubmission): SubmissionState =>
  states[status.toLowerCase()] ?? 'reviewing';

interface SubmissionCounts {
  publishedCount: number;
  reviewingCount: number;
}

/** Returns a sentence about the user's submissions, or undefined if there are none. */
function describeSubmissions(counts: SubmissionCounts): string | undefined {
  const { publishedCount, reviewingCount } = counts;
  const [published, reviewing] = [String(publishedCount), String(reviewingCount)];
  if (publishedCount > 0 && reviewingCount > 0) {
    return t('skills.publicSubmission.managementDialog.summaryMixed', { published, reviewing });
  }
  if (publishedCount > 0) {
    return t('skills.publicSubmission.managementDialog.summaryPublished', { published });
  }
  return reviewingCount > 0
    ? t('skills.publicSubmission.managementDialog.summaryReviewing', { reviewing })
    : undefined;
}

/** Says how many of the user's skills are in the public market or in review, and lists them on demand. */
export function SubmissionSummary() {
  const { skills } = useRpc();
  const [isOpen, setIsOpen] = useState(false);
  const submissions = useQuery(skills.listMySubmissions.queryOptions({})).data?.submissions ?? [];
  const count = (state: SubmissionState): number =>
    submissions.filter((submission) => stateOf(submission) === state).length;
  const message = describeSubmissions({
    publishedCount: count('published'),
    reviewingCount: count('reviewing'),
  });
  if (!message && submissions.length === 0) return null;
  return (
    <>
      <Notice
        tone="info"
        action={
          <Button size="small" onClick={() => setIsOpen(true)}>
            {t('skills.publicSubmission.managementDialog.manage')}
          </Button>
        }
      >
        {message ?? t('skills.publicSubmission.managementDialog.title')}
      </Notice>
      <Dialog
        isOpen={isOpen}
        onClose={() => setIsOpen(false)}
        title={t('skills.publicSubmission.managementDialog.title')}
      >
        <List label={t('skills.publicSubmission.managementDialog.title')} isLabelHidden>
          {submissions.map((submission) => (
            <SubmissionRow key={submission.submissionId} submission={submission} />
          ))}
        </List>
      </Dialog>
    </>
  );
}

function SubmissionRow({ submission }: { submission: SkillSubmission }) {
  const { skills } = useRpc();
  const localized = useLocalized();
  const { submissionId, name, nameCn, category, rejectReason, availableActions } = submission;
  const installed = useQuery(skills.list.queryOptions()).data?.find((skill) => skill.name === name);
  const list = useQuery(skills.listMySubmissions.queryOptions({}));
  const resubmit = useMutation({
    meta: { showsFailure: true },
    mutationFn: (folderName: string) => {
      const source = { kind: 'installed', folderName };
      return skills.resubmitSkill.mutate({
        submissionId,
        input: { source, form: { nameCn, category } },
      });
    },
    onError: (error) => showExtensionFailure(error, 'failure.unknown'),
    onSuccess: () => list.refetch(),
  });
  const state = stateOf(submission);
  return (
    <ListRow
      title={localized(name, nameCn)}
      text={
        <Status tone={tones[state]}>
          {state === 'rejected' && rejectReason
            ? t('extensions.submission.rejectedBecause', { reason: rejectReason })
            : t(`extensions.submission.${state}`)}
        </Status>
      }
    >
      {installed && availableActions.includes('resubmit') && (
        <Button
          size="small"
          isBusy={resubmit.isPending}
          onClick={() => resubmit.mutate(installed.folderName)}
        >
          {t('extensions.submission.resubmit')}
        </Button>
      )}
    </ListRow>
  );
}
