import { Unplug } from 'lucide-react';
import { Button } from '../design/button.tsx';
import { EmptyState } from '../design/states.tsx';
import { t } from '../locale/t.ts';

/** Takes the place of an embedded page whose connection to the application has been closed. */
export function BridgeFrameClosedNotice({ onReopen }: { onReopen: () => void }) {
  return (
    <EmptyState
      icon={Unplug}
      title={t('bridgeFrameClosed.title')}
      text={t('bridgeFrameClosed.description')}
    >
      <Button size="small" onClick={onReopen}>
        {t('bridgeFrameClosed.reopen')}
      </Button>
    </EmptyState>
  );
}
