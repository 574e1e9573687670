import { toTrimmedText } from '#shared/json.ts';
import { compareUpgradeVersions, isValidUpgradeVersion } from '#shared/profile/release-version.ts';
import {
  type DownloadResource,
  UpgradeAction,
  UpgradeResourceType,
} from '#shared/updates/update-query.ts';
import type { UpdateOffer } from '#shared/updates/update-state.ts';
import type { UpdateCheckResult } from '../../state/check/update-checks.ts';
import {
  listDownloadResources,
  pickDownloadResources,
  type UpdateDecision,
} from '../../state/check/update-decision.ts';
import { resolveUpgradeFlowStrategy } from '../installers/flow-strategy.ts';

export type Decided = Extract<UpdateCheckResult, { kind: 'decision' }>;

/** An offer that the updater can install. */
export interface Installable {
  action: 'upgrade' | 'rollback' | 'reinstall';
  offer: UpdateOffer;
  resources: unknown;
  decided: Decided;
}

/** Returns undefined if the decision names no version to install. Without an installer, a reinstallation is a rollback. */
export function toInstallable(decided: Decided): Installable | undefined {
  const { decision } = decided;
  const { upgradeInfo, forceUpgrade, silent, showTips, forceRollback } = decision;
  const { Upgrade, Rollback, Reinstall } = UpgradeAction;
  const isRollback = decision.action === Rollback || decision.action === Reinstall;
  if (!isRollback && decision.action !== Upgrade) return undefined;
  const version = isRollback
    ? (decision.rollBackInstallVersion ?? upgradeInfo?.version)
    : upgradeInfo?.version;
  if (!isValidUpgradeVersion(version)) return undefined;
  const resources = isRollback
    ? (decision.rollBackInstallResources ?? upgradeInfo?.resources)
    : upgradeInfo?.resources;
  if (decision.action === Reinstall && !pickDownloadResources(resources, '')) return undefined;
  const mandatory = decision.action === Rollback ? (forceRollback ?? false) : forceUpgrade;
  const offer = {
    version,
    silent,
    showTips,
    mandatory,
    forcedKind: mandatory ? decision.action : null,
    reinstallUrl: toTrimmedText(upgradeInfo?.reinstallUrl) || null,
  };
  return { action: isRollback ? 'rollback' : 'upgrade', offer, resources, decided };
}

/** Returns the complete installer among the packages of the offer, if it has one. */
export function findInstaller(decision: UpdateDecision): DownloadResource | undefined {
  const { upgradeInfo, rollBackInstallResources } = decision;
  const resources = [upgradeInfo?.resources, rollBackInstallResources].flatMap(
    listDownloadResources,
  );
  const { Reinstall, Full } = UpgradeResourceType;
  const installer = resources.find(
    ({ resourceType, packageKind }) => resourceType === Reinstall || packageKind === 'installer',
  );
  // Where nothing is installed in place, every full package is an installer.
  return resolveUpgradeFlowStrategy().installsInPlace
    ? installer
    : (installer ?? resources.find(({ resourceType }) => resourceType === Full));
}

/**
 * Returns whether the offer is older than the version that is ready. A list of releases that is out of date must not
 * replace that version.
 */
export function isOutdated(
  { action, upgradeInfo }: UpdateDecision,
  readyVersion: string | null,
): boolean {
  const offered = upgradeInfo?.version;
  return (
    action === UpgradeAction.Upgrade &&
    readyVersion !== null &&
    isValidUpgradeVersion(offered) &&
    // The publisher may have withdrawn the newer one.
    !upgradeInfo?.rollbackAction &&
    compareUpgradeVersions(offered, readyVersion) < 0
  );
}

/** Returns whether the publisher has withdrawn the version, so that its installations return to an older one. */
export function isWithdrawn({ upgradeInfo }: UpdateDecision, version: string): boolean {
  const offered = upgradeInfo?.version;
  return (
    Boolean(upgradeInfo?.rollbackAction) &&
    isValidUpgradeVersion(offered) &&
    compareUpgradeVersions(offered, version) < 0
  );
}
