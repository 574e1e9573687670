import { CircleAlert, CircleCheck, RotateCw } from 'lucide-react';
import type { ReactNode } from 'react';
import { Button } from '#renderer/platform/design/button.tsx';
import { Picture } from '#renderer/platform/design/picture.tsx';
import { QrCode } from '#renderer/platform/design/qr-code.tsx';
import { Spinner } from '#renderer/platform/design/spinner.tsx';
import { t } from '#renderer/platform/locale/t.ts';

/** What the panel shows in each state that a platform reports. */
const pictures = {
  loading: 'spinner',
  refreshed: 'spinner',
  waiting: 'code',
  pending: 'code',
  scanned: 'check',
  needVerifycode: 'check',
  confirmed: 'check',
  connected: 'check',
  success: 'check',
  expired: 'failure',
  timeout: 'failure',
  denied: 'failure',
  verifyBlocked: 'failure',
  error: 'failure',
} as const;

export type QrState = keyof typeof pictures;

export interface QrPanelProps {
  state: QrState;
  /** Says how far the sign-in is. */
  text?: string;
  /** The code as text, or as the address of a picture. */
  code?: { text: string } | { image: string };
  /** The application to scan the code with. */
  appName: string;
  onRenew: () => void;
  /** What else the user has to do. */
  children?: ReactNode;
}

/** Shows a code to scan, and what happened to it. */
export function QrPanel({ state, text, code, appName, onRenew, children }: QrPanelProps) {
  const picture = pictures[state];
  const label = t('channels.qr.alt', { name: appName });
  return (
    <div className="flex flex-col items-center gap-3 py-2 text-center">
      <div className="flex size-52 items-center justify-center overflow-hidden rounded-card border border-line bg-sunken">
        {(picture === 'spinner' || (picture === 'code' && !code)) && <Spinner size={24} />}
        {picture === 'check' && <CircleCheck size={40} className="text-success" aria-hidden />}
        {picture === 'failure' && <CircleAlert size={40} className="text-faint" aria-hidden />}
        {picture === 'code' && code && 'text' in code && <QrCode text={code.text} label={label} />}
        {picture === 'code' && code && 'image' in code && (
          <Picture src={code.image} alt={label} className="size-full object-contain" />
        )}
      </div>
      <p role="status" className="max-w-xs text-balance">
        {text}
      </p>
      {children}
      {picture === 'failure' && (
        <Button icon={RotateCw} onClick={onRenew}>
          {t('channels.qr.renew')}
        </Button>
      )}
    </div>
  );
}
