/** How the organisation's skill market is reached. */
export interface SkillMarketFrameConfig {
  enterpriseEnabled: boolean;
  iframeUrl?: string;
  skillCustomEntryMode?: 'enterprise_market' | 'private_market';
  preferLegacyEnterpriseMarketIframe?: boolean;
}

export type WorkbenchRoute = 'native' | 'loading' | 'legacy-iframe';

interface PageModeRequest {
  forceNativePage?: boolean;
  /** Null while it is loading. */
  iframeConfig: SkillMarketFrameConfig | null;
  nativeEnterpriseStatus: 'loading' | 'available' | 'unavailable';
}

/** Decides whether the organisation's market is drawn here or by its own web page. */
export function resolveSkillMarketPageMode(request: PageModeRequest): WorkbenchRoute {
  const { forceNativePage, iframeConfig, nativeEnterpriseStatus } = request;
  if (forceNativePage) return 'native';
  if (!iframeConfig) return 'loading';
  if (iframeConfig.skillCustomEntryMode) return 'native';
  if (!iframeConfig.enterpriseEnabled || !iframeConfig.iframeUrl) return 'native';
  if (iframeConfig.preferLegacyEnterpriseMarketIframe) return 'legacy-iframe';
  if (nativeEnterpriseStatus === 'loading') return 'loading';
  // The web page is the fallback where the organisation's market has no interface for us.
  return nativeEnterpriseStatus === 'available' ? 'native' : 'legacy-iframe';
}

interface PageViewRequest {
  marketAuthFailed: boolean;
  workbenchRoute: WorkbenchRoute;
  configLoadFailed: boolean;
  iframeConfig: SkillMarketFrameConfig | null;
  /** True if something asked for a part of the native page, such as a skill's details. */
  hasNativeNavRequest: boolean;
}

export type SkillMarketPageView =
  | { kind: 'auth-recovery' | 'native' | 'loading' | 'load-error' }
  | { kind: 'legacy-iframe'; config: SkillMarketFrameConfig };

export function resolveSkillMarketPageView(request: PageViewRequest): SkillMarketPageView {
  const { workbenchRoute, iframeConfig } = request;
  if (request.marketAuthFailed) return { kind: 'auth-recovery' };
  if (workbenchRoute === 'loading') {
    return { kind: request.configLoadFailed ? 'load-error' : 'loading' };
  }
  const isFramed = workbenchRoute === 'legacy-iframe' && !request.hasNativeNavRequest;
  return isFramed && iframeConfig
    ? { kind: 'legacy-iframe', config: iframeConfig }
    : { kind: 'native' };
}
