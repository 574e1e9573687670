import * as z from 'zod';
import { createServiceClient } from '#main/auth/api/service-client.ts';
import { getOpenApiBaseUrl } from '#main/auth/api/base-urls.ts';
import { getShell } from '#main/lib/desktop/shell.ts';
import { AppProfile } from '#shared/profile/app-profile.ts';
import { siteOrigins } from '#shared/profile/origins.ts';

const tokenTimeoutMs = 2000;

const tokenSchema = z.object({ code: z.literal('ok'), data: z.object({ user_jwt: z.string() }) });

const openApi = createServiceClient({ baseUrl: getOpenApiBaseUrl, timeoutMs: tokenTimeoutMs });

/** Returns a short-lived token for the product's online support, or undefined if there is none in two seconds. */
export async function requestFeedbackConsultToken(
  extension: unknown,
  client: Pick<typeof openApi, 'call'> = openApi,
): Promise<string | undefined> {
  const path = '/api/v1/adapter/user/v2/smart-customer/token';
  try {
    const request = { method: 'POST', path, json: { extension } };
    return (await client.call(request, tokenSchema)).data.user_jwt;
  } catch {
    return undefined;
  }
}

/** Opens the online support that the profile offers in the feedback dialog. Returns false if it offers none. */
export async function openFeedbackConsultation(): Promise<boolean> {
  const card = AppProfile.feedback.consultation();
  if (!card?.enabled) return false;
  const address = card.url ?? (AppProfile.feedback.link('consultation') || '/consultation');
  const url = new URL(address, siteOrigins.help);
  // An organisation's own support learns nothing about the account.
  const token = card.mode === 'default' ? await requestFeedbackConsultToken('feedback') : undefined;
  // Servers do not log this part of an address.
  if (token) url.hash = new URLSearchParams({ user_jwt: token }).toString();
  await getShell().app.openExternal(url.href);
  return true;
}
