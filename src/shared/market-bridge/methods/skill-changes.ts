import { isJorlManagedSkillInstallSource, resolveLocalSkillId } from '../skill-items.ts';
import { resolveCliError, resolveUploadError } from '../skill-errors.ts';
import { SKILL_BRIDGE_EVENTS } from '#shared/tracking-events/markets.ts';
import type { BridgeHost } from '../bridge-host.ts';
import { type BridgeHandlers, type BridgeParams, readText, requireText } from '../protocol.ts';

export interface SkillMethodOptions {
  /** Organisation markets log and count their calls; the public market does not. */
  isEnterprise: boolean;
  /** The kind of page, which the service counts installations by. */
  entrySource?: string;
  /** Reports why an installation from a URL failed as it is, for pages that read the code. */
  keepsFailures?: boolean;
}

/** The methods with which a page installs, switches and removes skills, apart from long installations. */
export function createSkillChangeMethods(
  host: BridgeHost,
  { isEnterprise, entrySource, keepsFailures = false }: SkillMethodOptions,
): BridgeHandlers {
  const { skills } = host.rpc;

  const removeSkill = async (params: BridgeParams): Promise<void> => {
    const skillId = requireText(params, 'skillId');
    const folderName = resolveLocalSkillId(skillId);
    const { builtin, userSkill } = await inspectInstalledSkill(host, folderName);
    if (builtin) {
      await skills.disableBuiltin.mutate({ folderName });
    } else if (isJorlManagedSkillInstallSource(userSkill?.installSource)) {
      await skills.xepoSkillUninstall.mutate({ skillName: folderName }).catch((error: unknown) => {
        throw new Error(resolveCliError(error, host.localizeSkillError, skillId));
      });
    } else {
      await skills.deleteUserSkill.mutate({ folderName });
    }
    await host.refresh('skills');
  };

  const writeMarketSkill = async (action: 'install' | 'update', params: BridgeParams) => {
    const folderName = resolveLocalSkillId(requireText(params, 'folderName'));
    if (isEnterprise) host.log.info('Bridge: skill.market.write', { action, folderName });
    const result: { success?: unknown; version?: string; fromCache?: unknown } | undefined =
      action === 'install'
        ? await skills.installMarket.mutate({ folderName, ...(entrySource && { entrySource }) })
        : await host.updateMarketSkill(folderName);
    await host.refresh('skills');
    const version = result?.version ?? '';
    if (isEnterprise && action === 'install') {
      host.track({
        event_type: SKILL_BRIDGE_EVENTS.INSTALL,
        folder_name: folderName,
        skill_name: folderName,
        version,
        source: 'enterprise_bridge_market',
      });
    }
    return {
      success: result?.success === true,
      skillId: folderName,
      version,
      message: '',
      fromCache: result?.fromCache === true,
    };
  };

  const setBridgeSkillEnabled = async (params: BridgeParams, enabled: boolean): Promise<void> => {
    const skillId = requireText(params, 'skillId');
    const folderName = resolveLocalSkillId(skillId);
    const isBuiltin = await findBuiltinManagedSkill(host, folderName);
    if (isEnterprise) host.log.info('Bridge: skill.setEnabled', { skillId, enabled, isBuiltin });
    if (!isBuiltin) await skills.setSkillDisabled.mutate({ folderName, disabled: !enabled });
    else if (enabled) await skills.enableBuiltin.mutate({ folderName });
    else await skills.disableBuiltin.mutate({ folderName });
    await host.refresh('skills');
    if (!isEnterprise) return;
    host.track({
      event_type: SKILL_BRIDGE_EVENTS.BUILTIN_TOGGLE,
      folder_name: folderName,
      action: enabled ? 'enable' : 'disable',
      is_builtin: isBuiltin,
      source: 'enterprise_bridge',
    });
  };

  return {
    'skill.remove': removeSkill,
    'skill.market.install': (params) => writeMarketSkill('install', params),
    'skill.market.update': (params) => writeMarketSkill('update', params),
    'skill.enable': (params) => setBridgeSkillEnabled(params, true),
    'skill.disable': (params) => setBridgeSkillEnabled(params, false),
    'skill.installFromUrl': async (params) => {
      // The main process decides where the package comes from, so the page's own claims are not passed on.
      const request = {
        url: readText(params, 'url') ?? '',
        name: readText(params, 'name') ?? '',
        version: readText(params, 'version'),
        forceUpdate: params.forceUpdate === true,
        iconUrl: readText(params, 'iconUrl'),
      };
      const installed = await skills.installFromUrl.mutate(request).catch((error: unknown) => {
        if (keepsFailures) throw error;
        throw new Error(resolveUploadError(error, host.localizeSkillError, request.name));
      });
      await host.refresh('skills');
      const { folderName, ...result } = installed;
      return { ...result, success: true, skill_id: folderName };
    },
  };
}

async function inspectInstalledSkill({ rpc }: BridgeHost, folderName: string) {
  const [installed, builtin] = await Promise.all([
    rpc.skills.list.query(),
    rpc.skills.listBuiltin.query(),
  ]);
  const userSkill = installed.find((skill) => skill.folderName === folderName);
  const isBuiltin = builtin.some((skill) => skill.folderName === folderName);
  return { builtin: isBuiltin && userSkill?.source !== 'user', userSkill };
}

/** Returns whether the folder name belongs to a skill that comes with the application. */
export async function findBuiltinManagedSkill(
  host: BridgeHost,
  folderName: string,
): Promise<boolean> {
  return (await inspectInstalledSkill(host, folderName)).builtin;
}
