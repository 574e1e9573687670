import { A2uiSurface } from '@a2ui/react/v0_9';
import { useEffect, useMemo, useSyncExternalStore } from 'react';
import { Button } from '#renderer/platform/design/button.tsx';
import { Card } from '#renderer/platform/design/card.tsx';
import { Notice } from '#renderer/platform/design/notice.tsx';
import { Status } from '#renderer/platform/design/status.tsx';
import { useRpc } from '#renderer/platform/identity/page-context.ts';
import { t } from '#renderer/platform/locale/t.ts';
import { useSubscription } from '#renderer/platform/rpc/use-subscription.ts';
import type { Conversation } from '../conversation/conversation.ts';
import { useConversation } from '../conversation/use-conversation.ts';
import { ErrorText } from './form-fields.tsx';
import { FormHostContext } from './form-host.ts';
import { type FormView, OpenForm } from './open-form.ts';

/** The list of messages unmounts what is scrolled out of view, and a form must not lose what was entered. */
const openForms = new WeakMap<Conversation, Map<string, OpenForm>>();

function useOpenForm(toolCallId: string): OpenForm {
  const { forms } = useRpc();
  const conversation = useConversation();
  const form = useMemo(() => {
    const known = openForms.get(conversation) ?? new Map<string, OpenForm>();
    openForms.set(conversation, known);
    const { subChatId } = conversation;
    const open = known.get(toolCallId) ?? new OpenForm(forms, { subChatId, toolCallId });
    known.set(toolCallId, open);
    return open;
  }, [conversation, forms, toolCallId]);
  useEffect(() => {
    // The tool call is shown in any case.
    form.load().catch(() => undefined);
    const closed = new AbortController();
    const save = (): void => void form.flush();
    // The timer could come too late for a window that closes.
    for (const event of ['pagehide', 'focusout', 'blur']) {
      window.addEventListener(event, save, { signal: closed.signal });
    }
    return () => {
      closed.abort();
      save();
    };
  }, [form]);
  return form;
}

/** Shows the form with which an application has answered a tool call. Shows nothing if there is none. */
export default function FormCard({ toolCallId }: { toolCallId: string }) {
  const openForm = useOpenForm(toolCallId);
  const view = useSyncExternalStore(openForm.subscribe, openForm.getView);
  const { form, surfaces, isBusy, isBroken } = view;
  const { subChatId } = useConversation();
  useSubscription(
    useRpc().forms.interaction,
    { subChatId, toolCallId },
    {
      onData: openForm.setInteraction,
    },
  );
  if (isBroken) return <Notice tone="info">{t('chat.rowFailed')}</Notice>;
  if (!form || surfaces.length === 0) return null;
  const app = form.appName ?? t('form.otherApp');
  const isUnanswered = form.presentationState.operations.some(({ status }) => status === 'unknown');
  const isEnabled = form.interaction.enabled && !isUnanswered && !isBusy;
  return (
    <Card className="my-2 p-4">
      <p className="mb-3 text-small text-muted">{app}</p>
      {!form.interaction.enabled && <Notice tone="info">{t('form.unavailable', { app })}</Notice>}
      {form.interaction.enabled && isUnanswered && (
        <Notice
          tone="warning"
          action={
            <Button onClick={() => void openForm.verifyActions()}>{t('form.checked')}</Button>
          }
        >
          {t('form.unanswered', { app })}
        </Notice>
      )}
      <FormHostContext value={openForm}>
        <fieldset disabled={!isEnabled} aria-busy={isBusy} className="flex min-w-0 flex-col gap-4">
          {surfaces.map((surface) => (
            <A2uiSurface key={surface.id} surface={surface} />
          ))}
        </fieldset>
      </FormHostContext>
      <FormFooter view={view} app={app} />
    </Card>
  );
}

/** Says what became of the latest action and of what the user has entered. */
function FormFooter({
  view: { isBusy, isUnsaved, outcome },
  app,
}: {
  view: FormView;
  app: string;
}) {
  const { status, error } = outcome ?? {};
  return (
    <div className="mt-3 flex flex-col gap-1 empty:hidden">
      {isUnsaved && <ErrorText>{t('form.unsaved')}</ErrorText>}
      {isBusy && <Status tone="busy">{t('chat.working')}</Status>}
      {status === 'failed' && (
        <ErrorText>{t('form.failed', { app, reason: error ?? '' })}</ErrorText>
      )}
      {status === 'succeeded' && (
        <div role="status">
          <Status tone={error === undefined ? 'ok' : 'warning'}>
            {t(error === undefined ? 'form.sent' : 'form.answerNotShown', { app })}
          </Status>
        </div>
      )}
    </div>
  );
}
