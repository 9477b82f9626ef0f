/** Runs in the head: fills an empty workspace from the shipped seed archive. */
sessionStorage.removeItem('qv-seed-skip');
