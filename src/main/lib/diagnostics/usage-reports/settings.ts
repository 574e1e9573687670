import { getServiceEndpoints } from '#main/lib/config/endpoints/service-endpoints.ts';
import { defineSetting } from '#main/lib/data/settings/define-setting.ts';
import { getSetting } from '#main/lib/data/settings/settings.ts';
import { parseHeaders } from '#main/lib/observability/traces/trace-scope.ts';
import type { ReportDestination } from '#main/lib/observability/usage/report-pipe.ts';
import { isCollectorAddress, usageReportChoiceSchema } from '#shared/diagnostics/usage-reports.ts';
import { AppProfile } from '#shared/profile/app-profile.ts';

/** The switch for everything that the application reports about its use, and where that goes. */
export const usageReportSetting = defineSetting({
  key: 'usageReports',
  schema: usageReportChoiceSchema,
  default: { isOn: true, address: '' },
  scope: 'identity',
  formerScope: 'device',
});

/** Returns where the organisation keeps its audit log, if its package or its own sign-in service says so. */
export function readAuditAddress(): string | undefined {
  const named = AppProfile.bizSource('tracking', 'reportBaseUrl');
  const endpoints = getServiceEndpoints();
  return toPresetAddress(
    named || (endpoints.isPremiumEdition() ? endpoints.getSessionOriginOverride() : undefined),
  );
}

/** Returns the address that somebody other than the user has named. */
export function readPresetAddress(): string | undefined {
  const isAuditOnly = AppProfile.runtimeValueAt('tracking.policy.transport') === 'httpAudit';
  const address =
    getServiceEndpoints().readVariable('NUVIKWORK_ANALYTICS_URL') ??
    (isAuditOnly ? readAuditAddress() : AppProfile.bizSource('tracking', 'reportBaseUrl'));
  return toPresetAddress(address);
}

/** Returns where reports go, or undefined if the user has switched them off or nobody has named an address. */
export function readReportDestination(): ReportDestination | undefined {
  const { isOn, address } = getSetting(usageReportSetting);
  const url = address || readPresetAddress();
  if (!isOn || !url) return undefined;
  const secret = readCollectorSecret(url, 'NUVIKWORK_ANALYTICS_SECRET');
  const headers = readCollectorSecret(url, 'NUVIKWORK_ANALYTICS_HEADERS');
  return {
    url,
    headers: {
      ...(secret && { authorization: `Bearer ${secret}` }),
      ...parseHeaders(headers ?? ''),
    },
  };
}

/** Returns a variable that signs requests in, unless the device's variables name another collector, which it belongs to. */
export function readCollectorSecret(url: string, name: string): string | undefined {
  const endpoints = getServiceEndpoints();
  const owner = endpoints.readVariable('NUVIKWORK_ANALYTICS_URL');
  const isOwner = !owner || URL.parse(owner)?.origin === new URL(url).origin;
  return isOwner ? endpoints.readVariable(name) : undefined;
}

/** Returns the secret with which the collector recognises this application, if it wants one. None is packaged. */
export const readAnalyticsSecret = (): string | undefined =>
  getServiceEndpoints().readVariable('NUVIKWORK_ANALYTICS_SECRET');

/** Records never travel in the clear, whoever has named the address. */
function toPresetAddress(address: string | undefined): string | undefined {
  return address && isCollectorAddress(address) ? address : undefined;
}
