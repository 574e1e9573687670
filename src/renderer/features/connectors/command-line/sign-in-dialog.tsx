import { ExternalLink } from 'lucide-react';
import { useEffect, useEffectEvent, useState } from 'react';
import { Button } from '#renderer/platform/design/button.tsx';
import { Dialog } from '#renderer/platform/design/dialog.tsx';
import { openExternal } from '#renderer/platform/design/open-external.ts';
import { Picture } from '#renderer/platform/design/picture.tsx';
import { Spinner } from '#renderer/platform/design/spinner.tsx';
import { CopiedValue } from '#renderer/platform/design/steps.tsx';
import { toast } from '#renderer/platform/design/toast.tsx';
import { t } from '#renderer/platform/locale/t.ts';
import type { CommandLineTool } from '#shared/cli-connectors/command-line-tool.ts';
import { BotDialog } from './bot-dialog.tsx';
import { toolFailureText, useToolAction } from './use-command-line-tools.ts';

/** Signs the user in to a tool's service: with a code that a phone scans, or on a page. */
export function SignInDialog({ tool, onClose }: { tool: CommandLineTool; onClose: () => void }) {
  const { id: toolId, name, status, problem, acceptsBot } = tool;
  const isSigningIn = tool.actions.includes('cancel-sign-in');
  const [usesBot, setUsesBot] = useState(false);
  const action = useToolAction();
  const start = (): void => action.mutate({ toolId, action: 'sign-in' });
  const begin = useEffectEvent(() => !isSigningIn && start());
  useEffect(() => void begin(), []);
  const finish = useEffectEvent(() => {
    toast.success(t('commandTools.signIn.done', { name }));
    onClose();
  });
  useEffect(() => {
    // An account that works may be asked for one more permission.
    if (status === 'ready' && !isSigningIn) finish();
  }, [status, isSigningIn]);
  const isWaiting = action.isPending || isSigningIn || status === 'checking';
  const close = (): void => {
    if (isWaiting) action.mutate({ toolId, action: 'cancel-sign-in' });
    onClose();
  };
  const failure = action.error ? toolFailureText(action.error) : problem;
  if (usesBot) return <BotDialog name={name} onClose={close} />;
  return (
    <Dialog
      isOpen
      title={t('commandTools.signIn.title', { name })}
      onClose={close}
      footer={
        <>
          {acceptsBot && (
            <span className="mr-auto">
              <Button kind="quiet" onClick={() => setUsesBot(true)}>
                {t('commandTools.bot.choose')}
              </Button>
            </span>
          )}
          <Button onClick={close}>{t('common.cancel')}</Button>
          {!isWaiting && (
            <Button kind="primary" onClick={start}>
              {t('common.retry')}
            </Button>
          )}
        </>
      }
    >
      {isWaiting || failure === undefined ? (
        <SignInStep tool={tool} />
      ) : (
        <p role="alert" className="selectable wrap-anywhere text-danger">
          {failure}
        </p>
      )}
    </Dialog>
  );
}

function SignInStep({ tool: { name, signIn = {} } }: { tool: CommandLineTool }) {
  const { qrCode, url, userCode } = signIn;
  if (qrCode !== undefined) {
    return (
      <div className="flex flex-col items-center gap-3 text-center">
        <Picture
          src={qrCode}
          alt={t('commandTools.signIn.code', { name })}
          className="size-64 rounded-card border border-line bg-white object-contain p-2"
        />
        <p className="max-w-xs text-balance">{t('commandTools.signIn.scan', { name })}</p>
      </div>
    );
  }
  if (url === undefined) {
    return (
      <p role="status" className="flex items-center gap-2">
        <Spinner size={16} />
        {t('connectors.signIn.waiting')}
      </p>
    );
  }
  return (
    <div className="flex flex-col items-start gap-3">
      <p>{t('commandTools.signIn.page')}</p>
      <Button icon={ExternalLink} kind="primary" onClick={() => void openExternal(url)}>
        {t('commandTools.signIn.open')}
      </Button>
      {userCode !== undefined && (
        <>
          <p>{t('commandTools.signIn.enter')}</p>
          <CopiedValue values={[userCode]} />
        </>
      )}
    </div>
  );
}
