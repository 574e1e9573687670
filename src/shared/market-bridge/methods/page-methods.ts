import { CodedError, errorMessage } from '#shared/errors.ts';
import { buildToIndexPrefill } from '../prefill.ts';
import { SKILL_BRIDGE_EVENTS } from '#shared/tracking-events/markets.ts';
import type { BridgeHost } from '../bridge-host.ts';
import { type BridgeHandlers, readText } from '../protocol.ts';

interface ToIndexOptions {
  logMessage: string;
  /** Whether the page belongs to an organisation's market, which counts what is used. */
  isEnterprise?: boolean;
}

/** Lets a page start a task with one of its skills or plugins. */
export function createToIndexMethod(host: BridgeHost, options: ToIndexOptions): BridgeHandlers {
  const findDisplayName = async (folderName: string): Promise<string> => {
    try {
      const installed = await host.rpc.plugins.listInstalledUnified.query();
      return installed.find((plugin) => plugin.folderName === folderName)?.displayName ?? '';
    } catch (error) {
      const fields = { error: errorMessage(error) };
      host.log.warn('Failed to resolve expert kit display name for page.toIndex', fields);
      return '';
    }
  };
  return {
    'page.toIndex': async (params) => {
      const skillName = readText(params, 'skillName');
      const pluginFolderName = readText(params, 'pluginFolderName');
      const prompt = readText(params, 'prompt');
      const fields = { skill_name: skillName, plugin_name: pluginFolderName, prompt };
      host.log.info(options.logMessage, fields);
      if (options.isEnterprise) host.finishShareDelivery?.();
      const pluginDisplayName = pluginFolderName && (await findDisplayName(pluginFolderName));
      const request = { skillName, pluginFolderName, pluginDisplayName, prompt };
      const prefill = buildToIndexPrefill(request);
      if (!prefill.ok) throw new Error(prefill.error);
      host.openNewTask(prefill.message);
      if (options.isEnterprise) {
        const event_type = SKILL_BRIDGE_EVENTS.USE_ATTEMPT;
        host.track({ event_type, skill_name: skillName, source: 'enterprise_bridge' });
      }
    },
  };
}

/** Lets a page change the tab of the skill center that shows it. */
export function createNavigateMethod(host: BridgeHost): BridgeHandlers {
  return {
    'page.navigateSkillCenter': (params) => {
      const target = readText(params, 'target');
      const skillId = readText(params, 'skillId');
      const source = readText(params, 'source');
      host.log.info('Bridge: page.navigateSkillCenter', { target, skillId, source });
      if (target === 'detail' && !skillId) {
        const message = 'skillId is required when target is "detail"';
        throw new CodedError('INVALID_PARAMS', { message });
      }
      host.navigateSkillCenter?.({
        tab: target === 'explore' ? 'all' : 'user',
        ...(target === 'detail' && { detailSkillId: skillId }),
      });
      host.track({
        event_type: SKILL_BRIDGE_EVENTS.PAGE_VIEW,
        target,
        source: 'enterprise_bridge',
      });
    },
  };
}
