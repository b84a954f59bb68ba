import { Component, type ReactNode } from 'react'

interface End {
  node: Node | null
  parent: Node | null
  offset: number
}

const endAt = (node: Node | null, offset: number): End => ({ node, parent: node?.parentNode ?? null, offset })

function selectedEnds(): End[] | null {
  const { anchorNode, anchorOffset, focusNode, focusOffset, isCollapsed } = getSelection()!
  return isCollapsed ? null : [endAt(anchorNode, anchorOffset), endAt(focusNode, focusOffset)]
}

/** A text that becomes the only one in its element is put there anew. */
const nodeNow = ({ node, parent }: End) => (node?.isConnected ? node : (parent?.firstChild ?? null))
const lengthOf = (node: Node) => node.nodeValue?.length ?? node.childNodes.length

/** What is selected stays selected while more words come behind it. The browser lets go of a text that changes. */
export class KeepSelection extends Component<{ children: ReactNode }> {
  override getSnapshotBeforeUpdate = selectedEnds

  override componentDidUpdate(_props: unknown, _state: unknown, before: End[] | null) {
    if (!before) return
    const [anchor, focus] = before.map(nodeNow)
    const [from, to] = before.map(({ offset }) => offset)
    if (anchor && focus && from <= lengthOf(anchor) && to <= lengthOf(focus))
      getSelection()!.setBaseAndExtent(anchor, from, focus, to)
  }

  override render = () => this.props.children
}
