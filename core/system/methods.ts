/** Makes methods of functions that take a manager first: the work of a large manager stands in files beside it. */
export const methodsOf =
  <Manager>(manager: Manager) =>
  <Given extends unknown[], Result>(work: (manager: Manager, ...given: Given) => Result) =>
  (...given: Given): Result =>
    work(manager, ...given)
