import { CopyButton } from '#renderer/platform/design/copy-button.tsx';
import { Notice } from '#renderer/platform/design/notice.tsx';
import { joinSentences } from '#renderer/platform/locale/format.ts';
import { t } from '#renderer/platform/locale/t.ts';

interface SandboxProblemProps {
  reason: string | null;
  remedy?: { text: string; command?: string };
  /** True if the sandbox is switched on, so that no command can run. */
  isRequired: boolean;
}

/** Says why the sandbox cannot run, and how to mend that. */
export function SandboxProblem({ reason, remedy, isRequired }: SandboxProblemProps) {
  const command = remedy?.command;
  return (
    <div className="space-y-2 px-4 py-3">
      <Notice tone="warning">
        {joinSentences([
          remedy?.text ?? t('securityCenter.sandbox.unavailable'),
          isRequired && t('securityCenter.sandbox.commandsRefused'),
        ])}
      </Notice>
      {command && (
        <>
          <p>{t('securityCenter.sandbox.command')}</p>
          <div className="flex items-center gap-2 rounded-card border border-line px-3 py-1.5">
            <code className="min-w-0 flex-1 font-mono text-small wrap-anywhere">{command}</code>
            <CopyButton text={() => command} />
          </div>
        </>
      )}
      {reason && (
        <p className="text-small wrap-anywhere text-muted">
          {t('securityCenter.sandbox.details', { reason })}
        </p>
      )}
    </div>
  );
}
