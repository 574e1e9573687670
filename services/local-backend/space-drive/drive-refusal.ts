const statuses = {
  invalid_request: 400,
  invalid_upload_part: 400,
  not_a_file: 400,
  not_found: 404,
  not_a_directory: 409,
  path_exists: 409,
  upload_incomplete: 409,
  upload_not_pending: 409,
  version_conflict: 409,
  storage_full: 507,
};

/** The drive has refused an operation, for the reason in `code`. */
export class DriveRefusal extends Error {
  readonly code: keyof typeof statuses;

  constructor(code: keyof typeof statuses) {
    super(`The drive has refused the operation: ${code}`);
    this.code = code;
  }

  get status(): number {
    return statuses[this.code];
  }
}
