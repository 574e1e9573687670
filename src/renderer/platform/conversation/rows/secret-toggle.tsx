import { Eye, EyeOff } from 'lucide-react';
import { IconButton } from '#renderer/platform/design/icon-button.tsx';
import { t } from '#renderer/platform/locale/t.ts';
import type { useSecretDisplay } from './use-secret-display.ts';

/** Shows or hides the secrets of a message, if it has any. */
export function SecretToggle({ secrets }: { secrets: ReturnType<typeof useSecretDisplay> }) {
  if (!secrets.hasSecrets) return null;
  return (
    <IconButton
      icon={secrets.isRevealed ? EyeOff : Eye}
      label={t(`securityCenter.secret.${secrets.isRevealed ? 'hide' : 'show'}`)}
      size="small"
      onClick={secrets.toggle}
    />
  );
}
