// Ends a test run with one line that says how many tests passed and failed.
/** @type {import('vitest/node').Reporter} */
export default {
  onTestRunEnd(files) {
    const tests = files.flatMap((file) => [...file.children.allTests()])
    const count = (/** @type {string} */ state) => tests.filter((test) => test.result().state === state).length
    console.log(`${count('passed')} passed, ${count('failed')} failed`)
  },
}
