import type { CapabilityContext } from '#main/lib/capabilities/capability.ts';
import type { CapabilityRegistry } from '#main/lib/capabilities/registry.ts';
import type { Translator } from '#shared/locale/translate.ts';
import { AppProfile } from '#shared/profile/app-profile.ts';
import { registerFeedbackCapability } from './feedback-capability.ts';
import { registerRootCapabilities } from './root-capability.ts';
import { registerUsageCapabilities } from './settings/usage.ts';

/** Registers the capabilities that are no settings. */
export function registerAllResourceCapabilities(
  context: CapabilityContext,
  registry: CapabilityRegistry,
  t: Translator,
): void {
  registerRootCapabilities(context, registry, t);
  registerUsageCapabilities(context);
  if (AppProfile.feedback.isOffered()) registerFeedbackCapability(context);
}
