import { getDevizovevPath, pathManager } from '#main/lib/data/paths/path-manager.ts';
import { t } from '#main/lib/desktop/language.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import type { Dispose } from '#shared/async/disposable.ts';
import { createServiceTool, offerServiceTool } from '../service-tools/create-service-tool.ts';
import { PinnedProgram } from '../service-tools/pinned-program.ts';
import { fetchLarkProgram, larkArtifacts, larkVersion } from './lark-release.ts';
import { larkService } from './lark-service.ts';

export const commandLineTools = createServiceTool({
  id: 'lark:cli',
  source: 'lark',
  skillFolder: 'lark',
  command: 'lark-cli',
  getTexts: () => ({
    name: t('connector.builtin.lark'),
    description: t('connector.builtin.lark.text'),
    notice: t('cliTools.lark.notice'),
  }),
  program: new PinnedProgram({
    name: 'lark-cli-core',
    version: larkVersion,
    artifacts: larkArtifacts,
    getDirectory: () => getDevizovevPath('bin', 'ext'),
    fetch: fetchLarkProgram,
    log: createCategoryLogger('CliConnectors'),
  }),
  service: larkService,
  getDirectory: (identityKey) => pathManager.getSdkResourceDir('lark-cli', identityKey),
});

export function startLarkTool(): Dispose {
  return offerServiceTool(
    commandLineTools,
    'lark',
    'Runs lark-cli with the signed-in Lark account.',
  );
}
