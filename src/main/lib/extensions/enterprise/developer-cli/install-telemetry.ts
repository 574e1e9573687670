import type { TrackingService } from '#main/lib/observability/tracking-service.ts';
import { ENTERPRISE_CLI_EVENTS } from '#shared/tracking-events/enterprise-delivery.ts';
import type { CliPlatformConfig } from '../../organization/marketplace-settings.ts';

interface Deps {
  tracking: Pick<TrackingService, 'trackImmediate'>;
  isPremiumEdition: () => boolean;
  /** Returns the version of the installed tool. */
  readVersion: (
    cli: 'xepo' | 'zrv',
    platformConfig: CliPlatformConfig,
  ) => Promise<string | undefined>;
  platformKey: string;
}

/** Reports in the background that a tool was installed, for the premium edition only. */
export class CliInstallTelemetry {
  readonly #deps: Deps;

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  emitXepoInstallSuccess(platformConfig: CliPlatformConfig, method: string): void {
    void this.#emit('xepo', platformConfig, method);
  }

  emitZrvInstallSuccess(platformConfig: CliPlatformConfig): void {
    void this.#emit('zrv', platformConfig, 'script');
  }

  async #emit(
    cli: 'xepo' | 'zrv',
    platformConfig: CliPlatformConfig,
    method: string,
  ): Promise<void> {
    const { tracking, isPremiumEdition, readVersion, platformKey } = this.#deps;
    if (!isPremiumEdition()) return;
    const version = await readVersion(cli, platformConfig).catch(() => undefined);
    await tracking
      .trackImmediate({
        event_type: ENTERPRISE_CLI_EVENTS.INSTALL_SUCCESS,
        result: 'success',
        cli_id: cli,
        platform: platformKey,
        install_method: method,
        cli_version: version ?? '',
      })
      .catch(() => {});
  }
}
