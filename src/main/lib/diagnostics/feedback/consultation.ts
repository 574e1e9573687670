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

/** Returns the card of the online support, if the profile offers one in the feedback dialog. */
export function getConsultationCard(language?: string) {
  const { feedback, ui } = AppProfile;
  const card = feedback.consultation(language);
  const isHidden = !ui.isVisible('feedback', 'consult') || feedback.link('consultation') === false;
  return card?.enabled && !isHidden ? card : undefined;
}

/** Returns the address of the online support, if there is one. */
export async function createConsultationUrl(
  requestToken: () => Promise<string | undefined>,
): Promise<URL | undefined> {
  const card = getConsultationCard();
  if (!card) return undefined;
  const address = card.url ?? (AppProfile.feedback.link('consultation') || '/consultation');
  const url = new URL(address, siteOrigins.help);
  // Only the product's own support may learn who asks. An organisation can name another address in every mode.
  const isOwn = card.mode === 'default' && url.origin === siteOrigins.help;
  const token = isOwn ? await requestToken() : undefined;
  // Servers do not log this part of an address.
  if (token) url.hash = new URLSearchParams({ user_jwt: token }).toString();
  return url;
}

/** Opens the online support. Returns false if the profile offers none. */
export async function openFeedbackConsultation(): Promise<boolean> {
  const url = await createConsultationUrl(() => requestFeedbackConsultToken('feedback'));
  if (url) await getShell().app.openExternal(url.href);
  return url !== undefined;
}
