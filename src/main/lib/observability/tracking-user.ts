export interface TrackingUser {
  id?: string;
  email?: string;
  name?: string;
  username?: string;
}

let readUser: () => TrackingUser | null | undefined = () => undefined;

/** Lets the account manager, which is in a higher layer, supply the signed-in user. */
export function setTrackingUserSource(read: typeof readUser): void {
  readUser = read;
}

/** Returns the attributes that identify the user in analytics, or none when nobody is signed in. */
export function getTrackingUserAttributes(user = readUser()): Record<string, string> {
  const [id, email, name, username] = [user?.id, user?.email, user?.name, user?.username].map(
    (value) => value?.trim() || undefined,
  );
  if (!id) return {};
  const displayName = name ?? username ?? email;
  return {
    user_id: id,
    account_uid: id,
    ...(email && { user_email: email }),
    ...(displayName && { user_name: displayName }),
  };
}
