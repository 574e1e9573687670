import { CircleAlert, RotateCw } from 'lucide-react';
import type { GuestViewState } from '#shared/guest-view.ts';
import { Button } from '../design/button.tsx';
import { EmptyState } from '../design/states.tsx';
import { t } from '../locale/t.ts';

const reasons: Record<string, (site: string) => string> = {
  ERR_NAME_NOT_RESOLVED: (site) => t('guests.failed.name', { site }),
  ERR_INTERNET_DISCONNECTED: () => t('guests.failed.offline'),
  ERR_TUNNEL_CONNECTION_FAILED: () => t('guests.failed.proxy'),
  ERR_CACHE_MISS: () => t('guests.failed.formAnswer'),
  ERR_BLOCKED_BY_CLIENT: () => t('guests.failed.blocked'),
};
const unanswered = /^ERR_(TIMED_OUT|ADDRESS_UNREACHABLE|EMPTY_RESPONSE|CONNECTION_\w+)$/;

function describeFailure(address: string, code: string): string {
  const site = URL.parse(address)?.host || address;
  if (code.startsWith('ERR_CERT_')) return t('guests.failed.certificate', { site });
  if (unanswered.test(code)) return t('guests.failed.refused', { site });
  return reasons[code]?.(site) ?? t('guests.failed.other', { site, code });
}

interface GuestProblemProps {
  state: GuestViewState;
  onReload: () => void;
}

/** Covers a site that has crashed or could not be loaded. */
export function GuestProblem({ state, onReload }: GuestProblemProps) {
  const { address, failure, isCrashed } = state;
  if (!isCrashed && failure === null) return null;
  const text = isCrashed ? t('guests.crashed.text') : describeFailure(address, failure!);
  return (
    <div role="alert" className="absolute inset-0 flex bg-canvas">
      <EmptyState
        icon={CircleAlert}
        title={isCrashed ? t('guests.crashed') : t('guests.failed')}
        text={text}
      >
        <Button icon={RotateCw} onClick={onReload}>
          {isCrashed ? t('guests.reload') : t('common.retry')}
        </Button>
      </EmptyState>
    </div>
  );
}
