/** What the model wrote, by the element of each drawn block: for who copies it. */
export const blockSources = new WeakMap<Node, string>()
