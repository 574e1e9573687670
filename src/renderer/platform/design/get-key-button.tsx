import { ExternalLink } from 'lucide-react';
import { t } from '../locale/t.ts';
import { Button } from './button.tsx';
import { openExternal } from './open-external.ts';

interface GetKeyButtonProps {
  /** The name of the service. */
  name: string;
  /** The page on which the service gives out its API keys. */
  page: string;
  className?: string;
}

/** Leads to a service's page for API keys. It stands below the field for the key. */
export function GetKeyButton({ name, page, className }: GetKeyButtonProps) {
  return (
    <Button
      kind="quiet"
      size="small"
      icon={ExternalLink}
      className={className}
      onClick={() => void openExternal(page)}
    >
      {t('settings.getKey', { name })}
    </Button>
  );
}
