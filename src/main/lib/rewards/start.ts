import * as z from 'zod';
import {
  getMobileAppDownloadPolicy,
  mobileAppDownloadGate,
  taskCenterEntryGate,
} from '#main/lib/config/gates/catalogue.ts';
import { exposeFeatureFlag } from '#main/lib/remote-config/page-flags.ts';
import { type Dispose, disposeAll } from '#shared/async/disposable.ts';
import { dailyCreditsFlag, mobileDownloadCampaignFlag } from '#shared/rewards/records.ts';
import { AppProfile } from '#shared/profile/app-profile.ts';
import { defineContentEntry } from '#main/lib/home/content-entry.ts';

const dailyCredits = defineContentEntry({
  key: 'component:DailyCreditNotice',
  schema: z.object({ enabled: z.boolean() }),
  messages: {
    cleared: 'Daily credit notice cleared',
    invalid: 'Invalid daily credit notice value, dropping',
    updated: 'Daily credit notice updated',
  },
  describe: ({ enabled }) => ({ enabled }),
});

/** Tells pages which rewards there are for the account. Until there is one, they load and ask nothing. */
export function startRewards(): Dispose {
  dailyCredits.register();
  const disposals = [
    exposeFeatureFlag(mobileDownloadCampaignFlag, {
      get() {
        const { enabled, campaignId } = getMobileAppDownloadPolicy();
        const isShown = enabled && AppProfile.ui.isVisible('homepage', 'mobileAppDownload');
        return isShown ? campaignId : null;
      },
      onChange(listener) {
        const subscriptions = [
          mobileAppDownloadGate.onChange(listener),
          AppProfile.onRuntimeChange(listener),
        ];
        return () => disposeAll(subscriptions);
      },
    }),
    exposeFeatureFlag(dailyCreditsFlag, {
      get: () => dailyCredits.get()?.enabled === true,
      onChange: dailyCredits.onChange,
    }),
  ];
  return () => disposeAll(disposals);
}

/** Reports the turns that carry out a campaign's task while there is a task centre. */
export function startTaskReports(): Dispose {
  let stop: Dispose | undefined;
  let isStopped = false;
  const follow = async (): Promise<void> => {
    if (!taskCenterEntryGate.get()) {
      stop?.();
      stop = undefined;
      return;
    }
    const { reportMarketingTasks } = await import('./report-tasks.ts');
    if (!isStopped && taskCenterEntryGate.get()) stop ??= reportMarketingTasks();
  };
  const stopFollowing = taskCenterEntryGate.onChange(() => void follow());
  void follow();
  return () => {
    isStopped = true;
    stopFollowing();
    stop?.();
  };
}
