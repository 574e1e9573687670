/** Nobody learns more from the next ones. */
const maxReports = 20;

/** Returns a function that passes on the first calls only. A document that keeps failing would otherwise fill the log. */
export function firstReports<Values extends unknown[]>(
  report: (...values: Values) => void,
): (...values: Values) => void {
  let count = 0;
  return (...values) => {
    if (count === maxReports) return;
    count += 1;
    report(...values);
  };
}
