import type { LabelKey } from '#shared/locale/page-texts.ts';

const identifier = /^[\da-f]{8}(-[\da-f]{4}){3}-[\da-f]{12}$/i;

/** Stands in the field for a password that the page never gets to see. */
export const storedPasswordMask = '••••••••••••';

/** What is pasted by mistake, such as the heading of the password's column. */
const rejectedPasswords = new Set(['value', 'secret id', 'client secret', 'password', 'hidden']);

export interface TeamsForm {
  appId: string;
  tenantId: string;
  appPassword: string;
  gatewayUrl: string;
}

export type TeamsFormErrors = Partial<Record<keyof TeamsForm, LabelKey>>;

interface Password {
  hasStored: boolean;
  isEdited: boolean;
}

/** Returns whether the form leaves the stored password as it is. */
export function keepsPassword({ appPassword }: TeamsForm, password: Password): boolean {
  return password.hasStored && !password.isEdited && appPassword === storedPasswordMask;
}

/** Says which values cannot be right. */
export function checkTeamsForm(
  form: TeamsForm,
  password: Password,
  needsGateway = false,
): TeamsFormErrors {
  const errors: TeamsFormErrors = {};
  const appId = form.appId.trim();
  if (!identifier.test(appId)) errors.appId = 'channels.msteams.dialog.appId.error';
  if (!identifier.test(form.tenantId.trim())) {
    errors.tenantId = 'channels.msteams.dialog.tenantId.error';
  }
  if (needsGateway && !form.gatewayUrl.trim()) {
    errors.gatewayUrl = 'channels.msteams.dialog.gatewayUrl.required';
  }
  if (keepsPassword(form, password)) return errors;
  const appPassword = form.appPassword.trim();
  const lowerCased = appPassword.toLowerCase();
  if (appPassword === '') errors.appPassword = 'channels.msteams.dialog.appPassword.required';
  else if (
    lowerCased === appId.toLowerCase() ||
    appPassword === storedPasswordMask ||
    rejectedPasswords.has(lowerCased)
  ) {
    errors.appPassword = 'channels.msteams.dialog.appPassword.invalid';
  }
  return errors;
}
