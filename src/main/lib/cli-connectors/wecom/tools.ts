import { getDevizovevPath, pathManager } from '#main/lib/data/paths/path-manager.ts';
import { t } from '#main/lib/desktop/language.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import type { Dispose } from '#shared/async/disposable.ts';
import { createServiceTool, offerServiceTool } from '../service-tools/create-service-tool.ts';
import { PinnedProgram } from '../service-tools/pinned-program.ts';
import { hasTerminal } from '../service-tools/terminal.ts';
import { fetchWecomProgram, wecomArtifacts, wecomVersion } from './wecom-release.ts';
import { signInAsBot, wecomService } from './wecom-service.ts';

export const commandLineTools = createServiceTool({
  id: 'wecom:cli',
  source: 'wecom',
  skillFolder: 'wecom-unified',
  command: 'wecom-cli',
  getTexts: () => ({
    name: t('connector.builtin.wecom'),
    description: t('connector.builtin.wecom.text'),
    notice: t('cliTools.wecom.notice'),
    acceptsBot: hasTerminal(),
  }),
  program: new PinnedProgram({
    name: 'wecom-cli-core',
    version: wecomVersion,
    artifacts: wecomArtifacts,
    getDirectory: () => getDevizovevPath('bin', 'ext'),
    fetch: fetchWecomProgram,
    log: createCategoryLogger('CliConnectors'),
  }),
  service: wecomService,
  getDirectory: (identityKey) => pathManager.getWecomCliOwnerDir(identityKey),
});

export function signInToWecom({ botId, secret }: { botId: string; secret: string }): Promise<void> {
  return commandLineTools.signInWith(signInAsBot(botId, secret));
}

export function startWecomTool(): Dispose {
  return offerServiceTool(
    commandLineTools,
    'wecom',
    '努维办公托管的企业微信 CLI 结构化参数执行入口，仅供 cli-common-shim 调用。',
  );
}
