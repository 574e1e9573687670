import type { CapabilityDescriptor } from '#main/lib/capabilities/capability.ts';
import { getManifestEntry, type SettingsTabId } from '#shared/settings-tab-manifest.ts';

type ManifestExtras = Omit<
  CapabilityDescriptor,
  'pattern' | 'kind' | 'supportedActions' | 'title' | 'description'
>;

/** Builds the capability of a settings page. Throws if the manifest does not expose the page. */
export function buildDescriptorFromManifest(
  tabId: SettingsTabId,
  extras: ManifestExtras,
): CapabilityDescriptor {
  const entry = getManifestEntry(tabId);
  if (!entry?.exposed) {
    throw new Error(
      `The settings tab "${tabId}" is not exposed. Declare "exposed: true" for it in src/shared/settings-tab-manifest.`,
    );
  }
  const { connectorKey: pattern, kind, supportedActions, title, description } = entry;
  return { pattern, kind, supportedActions, title, description, ...extras };
}
