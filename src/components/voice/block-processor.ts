/**
 * Runs on the audio thread, and hands the microphone's sound to the page in blocks. None is lost while the page
 * is busy drawing.
 */
const BLOCK = 4096

declare class AudioWorkletProcessor {
  port: MessagePort
}
declare function registerProcessor(name: string, processor: typeof AudioWorkletProcessor): void

class BlockProcessor extends AudioWorkletProcessor {
  block = new Float32Array(BLOCK)
  filled = 0

  process([[samples = []]]: Iterable<number>[][]): boolean {
    for (const sample of samples) {
      this.block[this.filled++] = sample
      if (this.filled < BLOCK) continue
      this.port.postMessage(this.block)
      this.filled = 0
    }
    return true
  }
}

registerProcessor('blocks', BlockProcessor)

export {}
