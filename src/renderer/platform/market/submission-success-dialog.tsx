import { Button } from '../design/button.tsx';
import { Dialog } from '../design/dialog.tsx';
import { t } from '../locale/t.ts';

interface SubmissionSuccess {
  open: boolean;
  target?: 'public' | 'enterprise';
  onClose: () => void;
  /** Shows how far the market's review is. */
  onViewProgress?: () => void;
}

/** Says that a submission has arrived. */
export function SubmissionSuccessDialog(props: SubmissionSuccess) {
  const { open, target = 'enterprise', onClose, onViewProgress } = props;
  const isPublic = target === 'public';
  return (
    <Dialog
      isOpen={open}
      onClose={onClose}
      title={t(
        isPublic
          ? 'skills.publicSubmission.successDialog.title'
          : 'skills.enterpriseSubmission.successDialog.title',
      )}
      description={t(
        isPublic
          ? 'skills.publicSubmission.successDialog.description'
          : 'skills.enterpriseSubmission.successDialog.description',
      )}
      footer={
        <>
          {isPublic && onViewProgress && (
            <Button
              onClick={() => {
                onClose();
                onViewProgress();
              }}
            >
              {t('skills.publicSubmission.successDialog.viewProgress')}
            </Button>
          )}
          <Button kind="primary" onClick={onClose}>
            {t(
              isPublic
                ? 'skills.publicSubmission.successDialog.acknowledge'
                : 'skills.enterpriseSubmission.successDialog.acknowledge',
            )}
          </Button>
        </>
      }
    />
  );
}
