import { useMutation, useQuery, useQueryClient } from '@tanstack/react-query';
import { usePermissionMode } from '#renderer/platform/composer/use-permission-mode.ts';
import { UserHooksNotice } from '#renderer/platform/composer/user-hooks.tsx';
import { Notice } from '#renderer/platform/design/notice.tsx';
import { PageIntro } from '#renderer/platform/design/page-intro.tsx';
import { RadioList } from '#renderer/platform/design/radio-list.tsx';
import { SkeletonLines } from '#renderer/platform/design/skeleton.tsx';
import { Switch } from '#renderer/platform/design/switch.tsx';
import { useRpc } from '#renderer/platform/identity/page-context.ts';
import { t } from '#renderer/platform/locale/t.ts';
import { SettingsGroup, SettingsRow } from '#renderer/platform/workbench/settings-row.tsx';

function QuestionAutoSelectRow() {
  const { settings } = useRpc();
  const queryClient = useQueryClient();
  const isOn = useQuery(settings.getQuestionAutoSelect.queryOptions()).data;
  const change = useMutation({
    ...settings.setQuestionAutoSelect.mutationOptions(),
    onSettled: () => queryClient.invalidateQueries(settings.getQuestionAutoSelect.queryFilter()),
  });
  const title = t('settings.questionAutoSelect');
  return (
    <SettingsGroup>
      <SettingsRow title={title} text={t('settings.questionAutoSelect.text')}>
        <Switch
          label={title}
          isOn={change.isPending ? change.variables.enabled : isOn === true}
          onChange={(enabled) => change.mutate({ enabled })}
        />
      </SettingsRow>
    </SettingsGroup>
  );
}

export default function PermissionsPage() {
  const permission = usePermissionMode();
  if (!permission) return <SkeletonLines label={t('design.loading')} />;
  const { mode, fallbackFrom, offered, isReviewMissing, setMode } = permission;
  return (
    <>
      <PageIntro text={t('settings.permissions.text')} />
      {fallbackFrom && (
        <Notice tone="warning">
          {t('settings.permissions.fallback', { mode: t(`composer.permission.${fallbackFrom}`) })}
        </Notice>
      )}
      <RadioList
        label={t('settings.permissions')}
        value={mode}
        choices={offered.map((each) => ({
          value: each,
          title: t(`composer.permission.${each}`),
          text: t(`settings.permissions.${each}`),
        }))}
        onChange={setMode}
      />
      {isReviewMissing && (
        <p className="mt-3 text-small text-muted">{t('settings.permissions.review.missing')}</p>
      )}
      <div className="mt-8">
        <QuestionAutoSelectRow />
        <UserHooksNotice />
      </div>
    </>
  );
}
