import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { getNetworkRuntime } from '#main/lib/network/network-runtime.ts';
import { desktopApiIpc } from '#main/lib/desktop/ipc/desktop-api-ipc.ts';
import { Emitter } from '#shared/async/emitter.ts';
import { AppProfile } from '#shared/profile/app-profile.ts';
import { ActivitySlots } from './activity-slots.ts';
import { followContentKey } from './content-entry.ts';
import {
  ACTIVITY_NAMESPACE,
  followExtensionPageBanners,
  onExtensionPageBannerChanged,
} from './extension-page-banners.ts';
import { featuredListsEntry } from './featured-items.ts';
import { followHomepageSlots, onHomepageSlotsChanged } from './homepage-slots.ts';
import { campaignBar, noticeEntries } from './notices.ts';
import { cronPromptTemplatesEntry, proactiveTaskTemplatesEntry } from './schedule-templates.ts';

/** The slot above the message box of a new task. */
export const homeActivitySlot = 'home';

interface OperationalContent {
  activities: ActivitySlots;
  /** Fires after any content has changed. */
  onChanged: Emitter['on'];
}

let instance: OperationalContent | undefined;

/**
 * Returns what the service announces and suggests. The first call begins to follow it, so that an application whose
 * windows never ask does without.
 */
export function getOperationalContent(): OperationalContent {
  return (instance ??= followContent());
}

function followContent(): OperationalContent {
  const changes = new Emitter();
  const emit = (): void => changes.emit();
  const activities = new ActivitySlots({
    fetch: (url, init) => getNetworkRuntime().getFetch()(url, init),
    log: createCategoryLogger('OperationalContent'),
  });
  campaignBar.onChange((bar) => desktopApiIpc.broadcast('operation:campaign-bar:updated', bar));
  const templates = [cronPromptTemplatesEntry, proactiveTaskTemplatesEntry];
  for (const entry of [...noticeEntries, ...templates, featuredListsEntry]) {
    entry.onChange(emit);
    entry.register();
  }
  onHomepageSlotsChanged(emit);
  followHomepageSlots();
  onExtensionPageBannerChanged(emit);
  followExtensionPageBanners();
  activities.onChanged(emit);
  const update = (value: unknown) => void activities.updateSlot(homeActivitySlot, value);
  followContentKey(`slot:${homeActivitySlot}`, update, () => update(null), ACTIVITY_NAMESPACE);
  // Another app mode has other suggestions and templates.
  AppProfile.onRuntimeChange(emit);
  return { activities, onChanged: changes.on };
}
