import { Button } from '#renderer/platform/design/button.tsx';
import { Notice } from '#renderer/platform/design/notice.tsx';
import { useBackgroundModels } from '#renderer/platform/cloud-tasks/use-background-models.ts';
import { useCloudCapabilities } from '#renderer/platform/cloud-tasks/use-cloud-tasks.ts';
import { t } from '#renderer/platform/locale/t.ts';

/** Says why the assistant cannot work at the moment, as for every task in the background, and helps to change it. */
export function ExecutionNotice({ canExecute }: { canExecute: boolean }) {
  const { value } = useCloudCapabilities();
  const obstacle = value?.obstacle ?? (canExecute ? undefined : 'no-sandbox');
  const { models, allow, add } = useBackgroundModels(obstacle === 'no-model');
  if (!value || !obstacle) return null;
  return (
    <div role="status" className="mx-auto w-full max-w-[49rem] px-6 max-sm:px-4.5">
      <Notice
        tone={obstacle === 'no-model' ? 'info' : 'warning'}
        action={
          obstacle === 'no-model' && (
            <span className="flex flex-wrap gap-1">
              {models.slice(0, 2).map((saved) => (
                <Button key={saved.key} onClick={() => allow(saved)}>
                  {t('taskEnvironment.allowModel', { modelName: saved.model })}
                </Button>
              ))}
              <Button kind={models.length > 0 ? 'quiet' : 'secondary'} onClick={add}>
                {t('taskEnvironment.addModel')}
              </Button>
            </span>
          )
        }
      >
        {t(
          obstacle === 'no-model'
            ? 'personalAssistant.practice'
            : `taskEnvironment.obstacle.${obstacle}`,
        )}
      </Notice>
    </div>
  );
}
