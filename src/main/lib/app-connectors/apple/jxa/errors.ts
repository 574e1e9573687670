/** macOS does not let this application control the other one. */
export class PermissionDeniedError extends Error {
  override readonly name = 'PermissionDeniedError';
  readonly appName: string;

  constructor(appName: string) {
    super(
      `macOS does not allow controlling ${appName}. ` +
        'Allow it in System Settings > Privacy & Security > Automation, then try again.',
    );
    this.appName = appName;
  }
}

export class JxaExecutionError extends Error {
  override readonly name = 'JxaExecutionError';
}
