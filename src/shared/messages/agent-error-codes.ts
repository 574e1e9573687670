/**
 * Error codes of failed turns. Codes below 1000 come from HTTP or the account service, five-digit codes starting
 * with 10 are ours, and the rest come from the model gateway. A code's key selects its texts and defaults to the
 * number.
 */

/** The code of an unclassified error. Its key is always "unknown". */
export const DEFAULT_AGENT_ERROR_CODE = 10000;
export const UNCLASSIFIED_API_ERROR_CODE = 10001;
export const WORKING_DIRECTORY_MISSING_ERROR_CODE = 10404;
export const CONTENT_INSPECTION_ERROR_CODE = 10406;
export const IMAGE_CONTENT_INSPECTION_ERROR_CODE = 10407;
export const INITIALIZATION_NETWORK_ERROR_CODE = 10411;
export const SESSION_HISTORY_RECOVERY_ERROR_CODE = 10412;
export const IMAGE_INPUT_TOO_LARGE_ERROR_CODE = 10413;
/** The images exceed the size limit together, although each one fits. */
export const IMAGE_MESSAGE_TOO_LARGE_ERROR_CODE = 10414;
export const MODEL_PROVIDER_FAILED_ERROR_CODE = 10424;
/** The user's own model server is not fully configured. */
export const MODEL_SERVER_SETUP_ERROR_CODE = 428;

export const CREDIT_EXHAUSTION_ERROR_CODE = 402;
export const REQUEST_RATE_LIMIT_ERROR_CODE = 429;
export const SDK_USAGE_LIMIT_EXCEEDED_ERROR_CODE = 10429;
export const SDK_REQUEST_ERROR_CODE = 10503;

/** The source namespace of a failure of an own-key model's server. */
export const OWN_MODEL_FAILURE_NAMESPACE = 'own-model-server';

export const SERVICE_UNAVAILABLE_ERROR_KEY = '10500';
export const REQUEST_RATE_LIMIT_ERROR_KEY = '429';
export const SESSION_CONTEXT_IRREDUCIBLE_OVERFLOW_ERROR_KEY = 'session-context-overflow';
export const SESSION_HISTORY_RECOVERY_OVERFLOW_ERROR_KEY = 'session-history-overflow';
export const INITIALIZATION_PROXY_FAILURE_ERROR_KEY = 'initialization-proxy';
export const INITIALIZATION_DNS_FAILURE_ERROR_KEY = 'initialization-dns';
export const INITIALIZATION_CONNECT_TIMEOUT_ERROR_KEY = 'initialization-timeout';

export const PERSONAL_CREDIT_EXHAUSTION_ERROR_KEY = 'credit-personal';
export const PERSONAL_MONTHLY_LIMIT_ERROR_KEY = 'monthly-limit-personal';
export const ENTERPRISE_CREDIT_EXHAUSTION_ERROR_KEY = 'credit-enterprise';
export const ENTERPRISE_MONTHLY_LIMIT_ERROR_KEY = 'monthly-limit-enterprise';
export const UNKNOWN_CREDIT_EXHAUSTION_ERROR_KEY = 'credit';
export const UNKNOWN_MONTHLY_LIMIT_ERROR_KEY = 'monthly-limit';

/** The HTTP status codes that have their own texts. */
export const DESKTOP_COMPATIBLE_HTTP_ERROR_CODES: ReadonlySet<number> = new Set([
  400, 402, 403, 404, 406, 415, 422, 424, 429,
]);
