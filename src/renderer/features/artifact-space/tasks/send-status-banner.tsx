import type { LabelKey } from '#shared/locale/page-texts.ts';
import { Button } from '#renderer/platform/design/button.tsx';
import { classNames } from '#renderer/platform/design/class-names.ts';
import { t } from '#renderer/platform/locale/t.ts';

export interface SendState {
  kind: 'idle' | 'sending' | 'failed' | 'unknown' | 'accepted-pending';
  slow?: boolean;
  querying?: boolean;
  queryFailed?: boolean;
}

const warning = 'bg-warning-soft text-warning';

const looks = {
  sending: { text: 'cloudConversation.sendSlow', colors: 'bg-sunken' },
  failed: { text: 'cloudConversation.sendNotSent', colors: 'bg-danger-soft text-danger' },
  unknown: { text: 'cloudConversation.sendUnknown', colors: warning },
  'accepted-pending': { text: 'artifactSpace.sendAcceptedCleanupPending', colors: warning },
} satisfies Record<string, { text: LabelKey; colors: string }>;

interface BannerProps {
  state: SendState;
  isCurrent: () => boolean;
  onQuery: () => void;
}

/** Says that a message from a preview is slow, has failed, or has an uncertain outcome. */
export function ArtifactSendStatusBanner({ state, isCurrent, onQuery }: BannerProps) {
  const { kind, slow, querying, queryFailed } = state;
  if (kind === 'idle' || (kind === 'sending' && !slow)) return null;
  const { text, colors } = looks[kind];
  return (
    <div
      role="status"
      className={classNames('flex items-center gap-3 rounded-card px-3.5 py-2.5', colors)}
    >
      <p className="flex-1">
        {t(kind === 'unknown' && queryFailed ? 'cloudUI.queryResultFailed' : text)}
      </p>
      {(kind === 'unknown' || kind === 'accepted-pending') && (
        <Button size="small" disabled={querying || !isCurrent()} onClick={onQuery}>
          {t(querying ? 'cloudUI.checkingResult' : 'cloudUI.checkResult')}
        </Button>
      )}
    </div>
  );
}
