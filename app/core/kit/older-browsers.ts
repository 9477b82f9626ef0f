/** Functions that the page uses and the oldest browsers that show it lack. Imported before everything else. */

function lacking(
  methods: Partial<Record<keyof unknown[], (this: unknown[], ...given: never[]) => unknown>>,
): void {
  for (const [name, value] of Object.entries(methods))
    if (!(name in Array.prototype))
      Object.defineProperty(Array.prototype, name, { value, writable: true, configurable: true });
}

lacking({
  toReversed() {
    return [...this].reverse();
  },
  toSorted(order: (a: unknown, b: unknown) => number) {
    return [...this].sort(order);
  },
  toSpliced(...given: [number, number, ...unknown[]]) {
    const copy = [...this];
    copy.splice(...given);
    return copy;
  },
  with(at: number, value: unknown) {
    const copy = [...this];
    copy[at < 0 ? copy.length + at : at] = value;
    return copy;
  },
});
