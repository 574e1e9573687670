import { Button } from '../design/button.tsx';
import { t } from '../locale/t.ts';
import { mainNavigation } from './main-navigation.ts';

/** Leads to the page that the user can send to whoever looks after their computer. */
export function ForItLink() {
  return (
    <p className="text-muted">
      {t('guide.forIt.question')}{' '}
      <Button
        kind="quiet"
        size="small"
        onClick={() => void mainNavigation.navigate({ type: 'guide', page: 'for-it' })}
      >
        {t('guide.forIt.open')}
      </Button>
    </p>
  );
}
