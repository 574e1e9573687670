import { errorMessage } from '#shared/errors.ts';
import { resolveSkillDetailRoute, type SkillDetailRoute } from '../skill-detail-route.ts';
import {
  mapInstalledSkillsToBridgeList,
  normalizeSkillBridgeLanguage,
  resolveLocalSkillId,
  toSkillBridgeAccessPolicy,
  toSkillBridgeDetail,
} from '../skill-items.ts';
import { isEnterpriseShareId } from '#shared/skills/enterprise-share-id.ts';
import type { BridgeHost } from '../bridge-host.ts';
import { type BridgeHandlers, readText, requireText } from '../protocol.ts';
import type { SkillMethodOptions } from './skill-changes.ts';

/** The methods with which every page reads about skills. They change nothing. */
export function createSkillReadMethods(
  host: BridgeHost,
  { isEnterprise }: SkillMethodOptions,
): BridgeHandlers {
  const { skills, marketplace, auth } = host.rpc;
  const logCall = (method: string, fields: object): void => {
    if (isEnterprise) host.log.info(`Bridge: ${method}`, { ...fields });
  };
  return {
    'skill.detail': async (params) => {
      const resolved = resolveSkillDetailRoute(params);
      if (!resolved.ok) throw new Error(resolved.error);
      const { route } = resolved;
      logCall('skill.detail', { kind: route.kind });
      const detail = await fetchSkillDetailByRoute(host, route).catch((error: unknown) => {
        const isMissing =
          route.kind === 'local' && errorMessage(error).startsWith('Skill not found');
        throw new Error(isMissing ? 'SKILL_NOT_FOUND' : 'DETAIL_UNAVAILABLE');
      });
      const mapped = toSkillBridgeDetail(route.kind, detail, {
        language: normalizeSkillBridgeLanguage(host.language()),
        technicalName: route.kind === 'local' ? route.folderName : undefined,
      });
      if (!mapped.ok) throw new Error(mapped.error);
      return mapped.detail;
    },

    'skill.examples': async (params) => {
      const folderName = resolveLocalSkillId(requireText(params, 'folderName'));
      const language = normalizeSkillBridgeLanguage(
        readText(params, 'language') ?? host.language(),
      );
      logCall('skill.examples', { folderName, language });
      const found = await skills.getSkillExamples.query({ folderName, language });
      return {
        ...found,
        examples: found.examples.map(({ description, ...example }) => ({
          ...example,
          ...(description && { description }),
        })),
      };
    },

    'skill.accessPolicy': async () => {
      const [settings, bootstrap, status] = await Promise.all([
        marketplace.capabilitySettings.query().catch(() => undefined),
        marketplace.enterpriseBootstrap.query({ contentType: 'skills' }).catch(() => undefined),
        auth.status.query().catch(() => undefined),
      ]);
      return toSkillBridgeAccessPolicy({
        isPersonalVersion: status && !status.isBiz,
        publicMarketVisible: settings?.skill.publicMarketVisible,
        personalUploadEnabled: settings?.skill.personalUploadEnabled,
        teamSubmissionEnabled: settings?.skill.teamSubmissionEnabled,
        enterpriseEligible: bootstrap?.eligible,
      });
    },

    'skill.checkConflict': async (params) => {
      const folderName = resolveLocalSkillId(requireText(params, 'folderName'));
      const shareId = readText(params, 'shareId');
      const marketSkillId = readText(params, 'marketSkillId');
      const pending = isEnterprise && shareId ? host.pendingShare?.() : undefined;
      const isPending = pending !== undefined && pending.shareId === shareId;
      if (isEnterprise && shareId && isEnterpriseShareId(shareId) && !isPending) {
        throw new Error('SKILL_ENTERPRISE_SHARE_INTENT_MISMATCH');
      }
      return skills.checkSkillConflict.query({
        folderName,
        shareId,
        marketSkillId,
        ...(isPending && { enterpriseInstallToken: pending.installToken }),
      });
    },
  };
}

/** The methods that only the markets of an organisation answer. */
export function createSkillListMethods({ rpc: { skills }, log }: BridgeHost): BridgeHandlers {
  return {
    'skill.list': async (params) => {
      const scope = readText(params, 'scope');
      log.debug('Bridge: skill.list - querying installed skills', { scope });
      const [installed, builtin] = await Promise.all([
        scope === 'ordinary' ? skills.listOrdinary.query() : skills.list.query(),
        skills.listBuiltin.query(),
      ]);
      const { userCount, builtinCount, ...lists } = mapInstalledSkillsToBridgeList(
        installed,
        builtin,
      );
      const installedCount = lists.installedSkills.length;
      const counts = { installedCount, userCount, builtinCount };
      log.info('Bridge: skill.list - query complete', counts);
      return lists;
    },

    'skill.getPackage': async (params) => {
      const skillId = requireText(params, 'skillId');
      const folderName = resolveLocalSkillId(skillId);
      log.info('Bridge: skill.getPackage', { folderName });
      try {
        const found = await skills.getSkillPackage.query({ folderName });
        const { fileSize } = found;
        log.info('Bridge: skill.getPackage - package ready', { skillId, fileSize });
        return found;
      } catch (error) {
        log.error('Bridge: skill.getPackage - failed', { skillId, error: errorMessage(error) });
        throw error;
      }
    },
  };
}

function fetchSkillDetailByRoute({ rpc }: BridgeHost, route: SkillDetailRoute) {
  const { skills, marketplace, plugins } = rpc;
  switch (route.kind) {
    case 'local':
      return skills.getSkillDetail.query({
        folderName: route.folderName,
        ...(route.localSource && { source: route.localSource }),
      });
    case 'market':
      return skills.getMarketSkillDetail.query({ skillId: route.marketSkillId });
    case 'enterprise':
      return marketplace.getEnterpriseSkillDetail.query({ item: toItem(route.enterpriseItem) });
    case 'plugin': {
      const { pluginFolderName, skillFolderName } = route.pluginSkill;
      return route.enterpriseItem
        ? marketplace.getEnterprisePluginSkillDetail.query({
            item: toItem(route.enterpriseItem),
            skillFolderName,
          })
        : plugins.getPluginSkillDetail.query({ pluginFolderName, skillFolderName });
    }
  }
}

/** The main process knows the item by its id, so the rest of what the page sends is not needed. */
function toItem({ id }: Record<string, unknown>): { id: string } {
  if (typeof id !== 'string' || !id) throw new Error('INVALID_PARAMS');
  return { id };
}
