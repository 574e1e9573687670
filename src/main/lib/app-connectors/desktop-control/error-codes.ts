export {};

declare module '#shared/errors.ts' {
  interface ErrorCodesByArea {
    desktopControl:
      /** The request contradicts itself or names something unknown; the message says what. */
      | 'INVALID_INPUT'
      | 'MODE_NOT_AVAILABLE'
      | 'PROJECT_NOT_FOUND'
      | 'REQUEST_ID_CONFLICT'
      | 'ROOT_PATH_INVALID'
      | 'ROOT_PATH_LIMIT_EXCEEDED'
      | 'SESSION_BUSY'
      | 'SESSION_NOT_FOUND'
      | 'SESSION_WORKSPACE_MISSING'
      | 'TASK_CAPACITY'
      /** The application was restarted, or another user has started the task. */
      | 'TASK_NOT_FOUND'
      | 'WORKING_DIRECTORY_UNAVAILABLE'
      | 'UI_ACTION_FAILED'
      | 'UI_CONTROL_EXPIRED'
      /** Something else lies over the element. */
      | 'UI_ELEMENT_COVERED'
      | 'UI_ELEMENT_DISABLED'
      | 'UI_ELEMENT_NOT_VISIBLE'
      | 'UI_OBSERVATION_FAILED'
      | 'UI_SENSITIVE_SCREENSHOT'
      | 'UI_STALE_ELEMENT'
      | 'UI_STALE_TARGET'
      | 'UI_SURFACE_NOT_VISIBLE'
      | 'UI_UNINSPECTED_SCREENSHOT';
  }
}
