import { isRecord } from '#shared/json.ts';
import type {
  AuthErrorRule,
  GatewayAuthErrorKind,
  GatewayProfile,
} from './definitions/gateway-config.ts';

/** Returns the kind of authorisation failure that the profile's rules see in an error of the gateway, if any. */
export function classifyGatewayAuthError(
  { authErrorRules }: Pick<GatewayProfile, 'authErrorRules'>,
  error: unknown,
): GatewayAuthErrorKind | null {
  const fields: Record<string, unknown> = typeof error === 'object' && error ? { ...error } : {};
  const text = error instanceof Error ? error.message : fields.message;
  const message = typeof text === 'string' ? text.toLowerCase() : '';
  const { code, data } = fields;
  const errCode = isRecord(data) ? data.errCode : undefined;
  const hasCode = ({ jsonRpcCode }: AuthErrorRule): boolean =>
    jsonRpcCode === undefined || jsonRpcCode === code;

  const codeRules = authErrorRules.filter(({ dataErrCode }) => dataErrCode !== undefined);
  // An error that names its reason is judged by it alone, because its message may quote another one.
  if (errCode && codeRules.length > 0) {
    const match = codeRules.find(
      (rule) =>
        rule.dataErrCode === errCode &&
        hasCode(rule) &&
        (rule.messageIncludes === undefined || message.includes(rule.messageIncludes)),
    );
    return match?.kind ?? null;
  }
  const match = authErrorRules.find(
    (rule) =>
      rule.dataErrCode === undefined &&
      hasCode(rule) &&
      rule.messageIncludes !== undefined &&
      message !== '' &&
      message.includes(rule.messageIncludes),
  );
  return match?.kind ?? null;
}
