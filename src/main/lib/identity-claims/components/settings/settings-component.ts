import type { NewStageObservation } from '#main/lib/selective-migration/stage-observations.ts';
import { timeStage } from '../../plan/preparation-timing.ts';
import { combineComponents } from '../combine-components.ts';
import type { ClaimComponent, OpenClaimComponent } from '../component.ts';
import { openPersonalSkills } from '../skills/personal-skills.ts';
import { openComponentKits } from './component-kits.ts';
import { openPersonalPlugins } from './personal-plugins.ts';
import { openPreferences } from './preferences.ts';
import { openProfileData } from './profile-data.ts';
import { openProtectedSecrets, openSecurityRecords } from './security-records.ts';

interface Child {
  /** The stage that is reported while the data is listed. */
  stage?: NewStageObservation['stage'];
  open: OpenClaimComponent;
  /** Nobody can assign these to an account, so they go to the one that takes over the rest. */
  isForClaimant?: boolean;
}

const children: readonly Child[] = [
  { open: openPreferences },
  { stage: 'settings-personal-skills-inventory', open: openPersonalSkills, isForClaimant: true },
  { stage: 'settings-plugins-inventory', open: openPersonalPlugins, isForClaimant: true },
  { stage: 'settings-rovodize-inventory', open: openComponentKits, isForClaimant: true },
  { stage: 'settings-profile-inventory', open: openProfileData },
  { open: openSecurityRecords },
  { open: openProtectedSecrets },
];

/** Copies the settings, and everything else that the user has set up: skills, plugins, workbenches, dashboards and so on. */
export const openSettingsComponent: OpenClaimComponent = async (claim) => {
  const opened: ClaimComponent[] = [];
  const context = { jobId: claim.jobId, component: 'settings' } as const;
  try {
    for (const { stage = 'source-settings', open, isForClaimant } of children) {
      if (isForClaimant && !claim.isClaimant) continue;
      const child = await timeStage(context, stage, () => open(claim));
      if (child) opened.push(child);
    }
  } catch (error) {
    await combineComponents(opened).dispose?.();
    throw error;
  }
  return opened.length > 0 ? combineComponents(opened) : null;
};
