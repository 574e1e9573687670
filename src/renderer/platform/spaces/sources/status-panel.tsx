import { CircleAlert, Link2 } from 'lucide-react';
import { Button } from '#renderer/platform/design/button.tsx';
import { classNames } from '#renderer/platform/design/class-names.ts';

interface PanelAction {
  label: string;
  onClick?: () => void;
  disabled?: boolean;
}

interface StatusPanelProps {
  message: string;
  /** "status" is announced politely, everything else at once. "error" also has the colour of an error. */
  tone?: 'status' | 'alert' | 'error';
  primaryAction?: PanelAction;
  secondaryAction?: PanelAction;
}

/** Says what state a part of a space is in, and what the user can do about it. */
export function CollaborationSpaceStatusPanel({
  message,
  tone = 'status',
  primaryAction,
  secondaryAction,
}: StatusPanelProps) {
  const Icon = tone === 'status' ? Link2 : CircleAlert;
  return (
    <div className="m-auto flex max-w-sm flex-col items-center gap-3 p-6 text-center">
      <Icon size={24} className="text-faint" aria-hidden />
      <p
        role={tone === 'status' ? 'status' : 'alert'}
        className={classNames(tone === 'error' && 'text-danger')}
      >
        {message}
      </p>
      <div className="flex gap-2 empty:hidden">
        {primaryAction && <ActionButton kind="primary" action={primaryAction} />}
        {secondaryAction && <ActionButton kind="quiet" action={secondaryAction} />}
      </div>
    </div>
  );
}

function ActionButton({ kind, action }: { kind: 'primary' | 'quiet'; action: PanelAction }) {
  const { label, onClick, disabled = false } = action;
  return (
    <Button kind={kind} disabled={disabled || !onClick} onClick={onClick}>
      {label}
    </Button>
  );
}
