/**
 * Numbers and keys of failed turns. The numbers below 1000 are those of HTTP or of the account service,
 * the five-digit ones from 1 on our own, the others come from the model gateway.
 */

/** Nobody knows what went wrong; its key is always "unknown". */
export const DEFAULT_AGENT_ERROR_CODE = 10000;
export const UNCLASSIFIED_API_ERROR_CODE = 10001;
export const MODEL_PROVIDER_FAILED_ERROR_CODE = 10424;
export const CONTENT_INSPECTION_ERROR_CODE = 10406;
export const IMAGE_CONTENT_INSPECTION_ERROR_CODE = 10407;
export const IMAGE_INPUT_TOO_LARGE_ERROR_CODE = 10413;
export const IMAGE_MESSAGE_TOO_LARGE_ERROR_CODE = 10414;
export const INITIALIZATION_NETWORK_ERROR_CODE = 10411;
export const SESSION_HISTORY_RECOVERY_ERROR_CODE = 10412;

export const SESSION_CONTEXT_IRREDUCIBLE_OVERFLOW_ERROR_KEY = 'session-context-overflow';
export const SESSION_HISTORY_RECOVERY_OVERFLOW_ERROR_KEY = 'session-history-overflow';
export const PERSONAL_CREDIT_EXHAUSTION_ERROR_KEY = 'credit-personal';
export const PERSONAL_MONTHLY_LIMIT_ERROR_KEY = 'monthly-limit-personal';
export const ENTERPRISE_CREDIT_EXHAUSTION_ERROR_KEY = 'credit-enterprise';
export const ENTERPRISE_MONTHLY_LIMIT_ERROR_KEY = 'monthly-limit-enterprise';
export const UNKNOWN_CREDIT_EXHAUSTION_ERROR_KEY = 'credit';
export const UNKNOWN_MONTHLY_LIMIT_ERROR_KEY = 'monthly-limit';
