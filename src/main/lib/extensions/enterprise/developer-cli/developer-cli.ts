import { homedir } from 'node:os';
import { getServiceEndpoints } from '#main/lib/config/endpoints/service-endpoints.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { getNetworkRuntime } from '#main/lib/network/network-runtime.ts';
import { trackingService } from '#main/lib/observability/tracking-service.ts';
import { runProgram } from '#main/lib/system/run-program.ts';
import type { CliPlatformConfig } from '../../organization/marketplace-settings.ts';
import { getSkillService } from '../../skill-management/skill-service.ts';
import { getEnterpriseServices } from '../enterprise.ts';
import { CliProvisioning, type ManagedTool } from './cli-provisioning.ts';
import { checkCliVersion } from './cli-version.ts';
import { CliInstallTelemetry } from './install-telemetry.ts';
import { cleanupOldPathMarker } from './shell-profile.ts';
import { getToolBinary, getToolDirectory } from './tool-location.ts';
import { addToWindowsPath } from './windows-path.ts';
import { XepoCli } from './xepo-cli.ts';

export interface DeveloperCli {
  xepo: XepoCli;
  provisioning: CliProvisioning;
}

let instance: DeveloperCli | undefined;

/** Returns the command-line tools of the organisation's development platform. */
export function getDeveloperCli(): DeveloperCli {
  instance ??= createDeveloperCli();
  return instance;
}

function createDeveloperCli(): DeveloperCli {
  const { platform, arch, env: environment } = process;
  const log = createCategoryLogger('DeveloperCli');
  const readVersion = async (tool: ManagedTool, { readyCheck }: CliPlatformConfig) => {
    const check = { binary: getToolBinary(tool), readyCheck, run: runProgram };
    return (await checkCliVersion(check)).version;
  };
  const telemetry = new CliInstallTelemetry({
    tracking: trackingService,
    isPremiumEdition: () => getServiceEndpoints().isPremiumEdition(),
    readVersion,
    platformKey: `${platform}-${arch}`,
  });
  const provisioning = new CliProvisioning({
    installDirectory: getToolDirectory,
    fetch: (input, init) => getNetworkRuntime().getFetch()(input as string, init),
    async onInstalled(tool, config) {
      if (tool === 'zrv') {
        telemetry.emitZrvInstallSuccess(config);
        return;
      }
      telemetry.emitXepoInstallSuccess(config, 'package');
      await cleanupOldPathMarker({ homeDirectory: homedir(), environment, platform, log });
      if (platform === 'win32') {
        await addToWindowsPath(getToolDirectory(tool), { run: runProgram, log });
      }
    },
    platform,
    arch,
    log,
  });
  const xepo = new XepoCli({
    installDirectory: () => getToolDirectory('xepo'),
    skillsLocation: () => getSkillService().getUserSkillsDir(),
    platformConfig() {
      const { configuration, organizationId } = getEnterpriseServices();
      const id = organizationId();
      const config = id ? configuration.loadMarketplaceConfigCache(id) : null;
      return config ? provisioning.findPlatformConfig(config.enterprise.cli, 'xepo') : undefined;
    },
    run: runProgram,
    tracking: trackingService,
    platform,
    environment,
    log,
  });
  return { xepo, provisioning };
}
