import { useMutation, useQuery } from '@tanstack/react-query';
import { Laptop, Monitor, MonitorCog, Server } from 'lucide-react';
import { useEffect, useEffectEvent } from 'react';
import { useComputerTasks } from '#renderer/platform/cloud-tasks/computer-tasks.ts';
import { placeOfComputer } from '#renderer/platform/cloud-tasks/remote-project.ts';
import { useBackgroundModels } from '#renderer/platform/cloud-tasks/use-background-models.ts';
import type { Workplace } from '#renderer/platform/composer/draft.ts';
import { QuietMenu } from '#renderer/platform/composer/quiet-menu.tsx';
import { confirm } from '#renderer/platform/design/confirm.tsx';
import type { MenuEntry } from '#renderer/platform/design/menu.tsx';
import { QueryRetryAlert } from '#renderer/platform/design/query-retry-alert.tsx';
import { useRpc } from '#renderer/platform/identity/page-context.ts';
import { t } from '#renderer/platform/locale/t.ts';
import type { CloudCapabilities } from '#shared/cloud-tasks/task-list.ts';

interface PlaceMenuProps {
  capabilities: CloudCapabilities;
  workplace: Workplace;
  onChange: (place: Pick<Workplace, 'isInBackground' | 'computer'>) => void;
}

/** Selects whether the application runs the new task, a service that goes on without it, or another computer. */
export function PlaceMenu({ capabilities, workplace, onChange }: PlaceMenuProps) {
  const { isInBackground = false, computer } = workplace;
  const { computers } = useComputerTasks();
  const { place, obstacle, admission } = capabilities;
  const choose = useChooseBackground(capabilities, () => onChange({ isInBackground: true }));
  const runHere = useEffectEvent(() => onChange({}));
  const isRefused = isInBackground && !admission.passed;
  useEffect(() => {
    if (isRefused) runHere();
  }, [isRefused]);

  const modelEntries = useModelEntries(obstacle === 'no-model', () =>
    onChange({ isInBackground: true }),
  );
  const isServer = place.kind === 'server';
  const name = isServer
    ? t('taskEnvironment.server', { name: place.name })
    : t('taskEnvironment.background');
  const shortName = isServer ? name : t('taskEnvironment.background.short');
  return (
    <QuietMenu
      isUsual={!isInBackground && !computer}
      label={t('taskEnvironment.place')}
      value={
        computer
          ? t('taskEnvironment.server', computer)
          : isInBackground
            ? shortName
            : t('taskEnvironment.local')
      }
      icon={computer ? Laptop : isInBackground ? MonitorCog : Monitor}
      entries={[
        {
          icon: Monitor,
          label: t('taskEnvironment.local'),
          description: t('taskEnvironment.local.text'),
          isChecked: !isInBackground && !computer,
          onSelect: () => onChange({}),
        },
        {
          icon: isServer ? Server : MonitorCog,
          label: name,
          description: t(
            modelEntries.length > 1
              ? 'taskEnvironment.obstacle.no-allowed-model'
              : obstacle
                ? `taskEnvironment.obstacle.${obstacle}`
                : 'taskEnvironment.background.text',
          ),
          isDisabled: obstacle !== undefined,
          isChecked: isInBackground,
          onSelect: () => choose.mutate(),
        },
        ...modelEntries,
        ...computers.map((each): MenuEntry => {
          const { deviceId, name: computerName, isOnline } = each;
          return {
            icon: Laptop,
            label: placeOfComputer(each),
            description: isOnline ? t('taskEnvironment.computer.text') : undefined,
            isDisabled: !isOnline,
            isChecked: deviceId === computer?.deviceId,
            onSelect: () => onChange({ computer: { deviceId, name: computerName } }),
          };
        }),
      ]}
    />
  );
}

/** Checks whether the user may run tasks in the background, and offers to open the page that lets them. */
function useChooseBackground({ scope, admission }: CloudCapabilities, onChosen: () => void) {
  const { cloudTasks } = useRpc();
  return useMutation({
    mutationFn: async () => {
      const { passed } = admission.passed
        ? admission
        : await cloudTasks.checkAdmission.mutate({ scope });
      if (passed) return onChosen();
      const isWanted = await confirm({
        title: t('taskEnvironment.admission.title'),
        text: t('taskEnvironment.admission.text'),
        action: t('taskEnvironment.admission.open'),
      });
      if (isWanted) await cloudTasks.openInitialization.mutate({ scope });
    },
  });
}

/** Returns ways to a model for tasks in the background. The user's own models come first. */
function useModelEntries(isNeeded: boolean, onAllowed: () => void): MenuEntry[] {
  const { models, allow, add } = useBackgroundModels(isNeeded, onAllowed);
  if (!isNeeded) return [];
  return [
    ...models.map((saved): MenuEntry => ({
      label: t('taskEnvironment.allowModel', { modelName: saved.model }),
      onSelect: () => allow(saved),
    })),
    { label: t('taskEnvironment.addModel'), onSelect: add },
  ];
}

/** Says that the models of the menu below could not be read. */
export function BackgroundModelAlert({ scope }: Pick<CloudCapabilities, 'scope'>) {
  const models = useQuery(useRpc().cloudTasks.models.queryOptions({ scope }));
  return <QueryRetryAlert queries={[models]}>{t('taskEnvironment.models.failed')}</QueryRetryAlert>;
}
