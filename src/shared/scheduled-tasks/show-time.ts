/** Writes a time for the agent as it stands on this computer's clock, such as "Friday, 2027-01-01 09:00". */
export function showTime(instant: number | null): string | null {
  if (instant === null) return null;
  const date = new Date(instant);
  const weekday = date.toLocaleDateString('en', { weekday: 'long' });
  return `${weekday}, ${date.toLocaleString('sv-SE', { dateStyle: 'short', timeStyle: 'short' })}`;
}
