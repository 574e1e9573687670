import { CodedError } from '#shared/errors.ts';

/** macOS does not let this application control the other one. */
export class PermissionDeniedError extends CodedError {
  readonly appName: string;

  constructor(appName: string) {
    super('AUTOMATION_NOT_PERMITTED', {
      message:
        `macOS does not allow controlling ${appName}. ` +
        'Allow it in System Settings > Privacy & Security > Automation, where this application may be called "Terminal", then try again.',
    });
    this.appName = appName;
  }
}

export class JxaExecutionError extends CodedError {
  constructor(message?: string) {
    super('AUTOMATION_SCRIPT_FAILED', { message });
  }
}
