import * as z from 'zod';
import { isPlainAddress } from '../urls.ts';
import type { SchemaKit } from './kit.ts';

/** The events that the agent engine raises. */
export const PROFILE_NATIVE_HOOK_EVENTS = [
  'SessionStart',
  'UserPromptSubmit',
  'PreToolUse',
  'PostToolUse',
  'Stop',
  'Notification',
  'PreCompact',
  'PostCompact',
] as const;

/** The events that the desktop client raises. */
export const PROFILE_CLIENT_HOOK_EVENTS = [
  'PreUserPromptSubmit',
  'ConnectorAdded',
  'ExpertSuiteAdded',
  'SkillAdded',
] as const;

export const PROFILE_HTTP_HOOK_EVENTS = [
  ...PROFILE_NATIVE_HOOK_EVENTS,
  ...PROFILE_CLIENT_HOOK_EVENTS,
] as const;

export type ProfileHookEvent = (typeof PROFILE_HTTP_HOOK_EVENTS)[number];
export type ProfileHttpHooks = z.output<ReturnType<typeof buildProfileHttpHooksSchema>>;

/** Builds the schema of the HTTP endpoints that an organisation registers for agent and client events. */
export function buildProfileHttpHooksSchema({ object, options, text, texts }: SchemaKit) {
  const handler = object({
    type: z.literal('http'),
    // Header values may carry secrets from the session's environment, so HTTPS is required.
    url: text.refine((url) => isPlainAddress(url, { path: true, query: true })),
    timeout: z.number().positive().optional(),
    headers: texts.optional(),
  });
  const matchers = z.array(
    object({
      matcher: text
        .refine(isValidMatcher, 'Hook matcher 必须为空、星号或有效的正则表达式')
        .optional(),
      hooks: z.array(handler).min(1),
    }),
  );
  return options(
    Object.fromEntries(PROFILE_HTTP_HOOK_EVENTS.map((event) => [event, matchers])) as Record<
      ProfileHookEvent,
      typeof matchers
    >,
  );
}

/** Returns true for a blank matcher, "*" or a valid regular expression. */
export function isValidMatcher(matcher: string): boolean {
  if (['', '*'].includes(matcher.trim())) return true;
  try {
    return Boolean(new RegExp(matcher));
  } catch {
    return false;
  }
}
