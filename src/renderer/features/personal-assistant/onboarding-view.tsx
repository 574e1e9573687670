import { useQueryClient } from '@tanstack/react-query';
import { CircleAlert, Sparkles } from 'lucide-react';
import { type ReactNode, useState, useSyncExternalStore } from 'react';
import * as z from 'zod/mini';
import { useCloudCapabilities } from '#renderer/platform/cloud-tasks/use-cloud-tasks.ts';
import { Button } from '#renderer/platform/design/button.tsx';
import { TextField } from '#renderer/platform/design/field.tsx';
import { Notice } from '#renderer/platform/design/notice.tsx';
import { Spinner } from '#renderer/platform/design/spinner.tsx';
import { useIdentityReading, usePageSession } from '#renderer/platform/identity/page-context.ts';
import { t } from '#renderer/platform/locale/t.ts';
import { useSpaceScope } from '#renderer/platform/spaces/use-space-scope.ts';
import { readPrivate, writePrivate } from '#renderer/platform/storage/private-storage.ts';
import { useKeptText } from '#renderer/platform/storage/use-kept-text.ts';
import { MainHeader } from '#renderer/platform/workbench/main-header.tsx';
import type { AssistantProfile } from '#shared/spaces/assistant.ts';
import type { AssistantInput } from './assistant-client.ts';
import { describeAssistantError, describeProfileError } from './assistant-errors.ts';
import { PersonalAssistantInitializer } from './assistant-initializer.ts';
import { AssistantOnboarding } from './onboarding.ts';
import { createTracking } from './tracking.ts';
import { profileQuery, useAssistantClient } from './use-profile.ts';

const formName = 'assistant-onboarding';
const formSchema = z.object({ name: z.string(), userTitle: z.string() });
const maxNameLength = 40;

/** Explains the assistant to a new user, and creates it under the name that they choose. */
export function OnboardingView({ profile }: { profile: AssistantProfile }) {
  const { onboarding, form, setForm } = useOnboarding();
  const { value: background } = useCloudCapabilities();
  const { step, isBusy, error, hasRetryForm } = useSyncExternalStore(
    onboarding.subscribe,
    onboarding.getState,
  );
  const { status, failure } = profile;
  const isPreparing = status === 'INITIALIZING' || (isBusy && step === 'progress');
  const hasFailed = error !== undefined || (status === 'FAILED' && !hasRetryForm);
  const renderContent = (): ReactNode => {
    if (isPreparing) {
      return (
        <p role="status" className="flex items-center gap-2.5 text-muted">
          <Spinner />
          {t('personalAssistant.preparing')}
        </p>
      );
    }
    if (hasFailed) {
      const isFinal = error === undefined && !failure?.retryable;
      return (
        <Failure error={error} isFinal={isFinal}>
          <Button
            kind="primary"
            isBusy={isBusy}
            onClick={() => void onboarding.continueAssistantOnboarding()}
          >
            {t('personalAssistant.retry')}
          </Button>
        </Failure>
      );
    }
    // It could be created, but never work.
    if (background?.obstacle === 'no-sandbox') {
      return <Notice tone="warning">{t('taskEnvironment.obstacle.no-sandbox')}</Notice>;
    }
    return (
      <AssistantForm
        form={form}
        isBusy={isBusy}
        onChange={setForm}
        onSubmit={() =>
          void (hasRetryForm
            ? onboarding.continueAssistantOnboarding()
            : onboarding.initializeAssistant())
        }
      />
    );
  };
  return (
    <>
      <MainHeader title={t('personalAssistant.title')} />
      <div className="flex min-h-0 flex-1 overflow-y-auto">
        <div className="m-auto flex w-full max-w-md flex-col gap-6 p-6">
          <div>
            <span className="mb-4 flex size-11 items-center justify-center rounded-card bg-accent-soft text-accent">
              <Sparkles size={22} aria-hidden />
            </span>
            <h2 className="text-title font-semibold">{t('personalAssistant.intro.title')}</h2>
            <p className="mt-1 text-muted">{t('personalAssistant.intro.text')}</p>
          </div>
          {renderContent()}
        </div>
      </div>
    </>
  );
}

interface AssistantFormProps {
  form: AssistantInput;
  isBusy: boolean;
  onChange: (form: AssistantInput) => void;
  onSubmit: () => void;
}

function AssistantForm({ form, isBusy, onChange, onSubmit }: AssistantFormProps) {
  return (
    <form
      className="flex flex-col gap-4"
      onSubmit={(event) => {
        event.preventDefault();
        onSubmit();
      }}
    >
      <TextField
        autoFocus
        required
        label={t('personalAssistant.name')}
        maxLength={maxNameLength}
        value={form.name}
        onChange={({ target }) => onChange({ ...form, name: target.value })}
      />
      <TextField
        label={t('personalAssistant.userTitle')}
        labelNote={t('personalAssistant.userTitle.note')}
        maxLength={maxNameLength}
        value={form.userTitle}
        onChange={({ target }) => onChange({ ...form, userTitle: target.value })}
      />
      <Button
        type="submit"
        kind="primary"
        className="self-start"
        isBusy={isBusy}
        disabled={!form.name.trim()}
      >
        {t('personalAssistant.create')}
      </Button>
    </form>
  );
}

interface FailureProps {
  error: unknown;
  /** True if trying again is of no use. */
  isFinal: boolean;
  children: ReactNode;
}

function Failure({ error, isFinal, children }: FailureProps) {
  return (
    <div role="alert" className="flex flex-col items-start gap-4">
      <div className="flex gap-2.5">
        <CircleAlert size={18} className="mt-0.5 shrink-0 text-danger" aria-hidden />
        <div>
          <p>{t(isFinal ? 'personalAssistant.failed.final' : 'personalAssistant.failed')}</p>
          {error !== undefined && (
            <>
              <p className="text-muted">{describeProfileError(error, t)}</p>
              <p className="selectable mt-1 text-small text-faint">
                {t('personalAssistant.profileError.details', {
                  code: describeAssistantError(error),
                })}
              </p>
            </>
          )}
        </div>
      </div>
      {!isFinal && children}
    </div>
  );
}

function useOnboarding() {
  const session = usePageSession();
  const client = useAssistantClient();
  const scope = useSpaceScope();
  const queryClient = useQueryClient();
  const reading = useIdentityReading();
  const [initial] = useState<AssistantInput>(() => ({
    name: t('personalAssistant.name.usual'),
    userTitle: (reading.kind === 'known' && reading.account.username) || '',
  }));
  const [onboarding] = useState(() => {
    const { personalAssistant } = session.rpc;
    const query = profileQuery(client, scope, personalAssistant);
    return new AssistantOnboarding({
      initializer: new PersonalAssistantInitializer(client),
      readProfile: () => queryClient.fetchQuery({ ...query, staleTime: 0 }),
      onProfile: (profile) => void queryClient.setQueryData(query.queryKey, profile),
      form: {
        read: () => readPrivate(formName, formSchema) ?? initial,
        write: (input) => writePrivate(formName, input),
      },
      track: createTracking(personalAssistant),
      isCurrent: () => session.isCurrent(),
    });
  });
  const [form = initial, setForm] = useKeptText({ name: formName, schema: formSchema });
  return { onboarding, form, setForm };
}
