/** Ends a script with what is wrong, in words and without a stack. */
export function fail(message) {
  console.error(message);
  process.exit(1);
}
