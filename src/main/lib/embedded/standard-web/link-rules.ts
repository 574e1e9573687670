import * as z from 'zod';
import { defineGate } from '#main/lib/config/gates/gate.ts';
import { enabledObject, exactlyTrue, parseIfText } from '#main/lib/config/gates/value-rules.ts';

const snapshotSchema = z.object({
  rules: z.array(z.unknown()),
  environment: z.string().default(''),
  revision: z.union([z.string(), z.number()]).default(''),
  enabled: z.boolean().default(true),
});

/** The rules that say which links belong to business pages, as the organisation publishes them. */
export type LinkRuleSnapshot = z.infer<typeof snapshotSchema>;

export const linkRulesGate = defineGate<LinkRuleSnapshot | null>({
  key: 'standard-web.link-rules',
  defaultValue: null,
  // Invalid rules leave the former ones in force.
  rule: (value) => snapshotSchema.safeParse(parseIfText(value)).data,
});

/** Signs the user in to business pages. A service that has no such value leaves it on. */
export const businessPageAutoLoginGate = defineGate({
  key: 'business-page.auto-login',
  defaultValue: true,
  rule: enabledObject,
});

/** Shows business pages as pages of the in-app browser, instead of in tabs of their own. */
export const browserContainerGate = defineGate({
  key: 'standard-web.browser-container',
  defaultValue: false,
  rule: exactlyTrue,
});

/** Lets a page move to another resource of the same application. */
export const resourceNavigationGate = defineGate({
  key: 'standard-web.resource-navigation',
  defaultValue: true,
  rule: (value) => value !== false,
});
