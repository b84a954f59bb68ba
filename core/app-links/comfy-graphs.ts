/** What ComfyUI is asked to do for a photo and for a video. Its model folders must hold the files named here. */
import { clampTo } from '../../common/numbers.ts'

/** Nodes by their numbers. */
export type Graph = Record<number, { class_type: string; inputs: Record<string, unknown> }>

interface Order {
  prompt: string
  width: number
  height: number
  seconds?: number
  seed: number
  /** The beginning of the file's name, inside ComfyUI's output folder. */
  prefix: string
}

/** The photo model takes no negative prompt, and a negated word draws in what it names. */
const PHOTO_STYLE =
  'editorial lifestyle photograph, natural light, true-to-life colors, sharp focus, high detail, clean minimal composition'
const NOT_IN_VIDEO =
  'blurry, low quality, still frame, frames, watermark, overlay, titles, text, subtitles, distorted hands, deformed face'

const VIDEO_CHECKPOINT = 'ltx-2-19b-distilled-fp8.safetensors'
const FRAME_RATE = 25
const SECONDS = { least: 3, usual: 5, most: 10 }

/** Pixels. */
const SMALLEST_SIDE = 256
const PHOTO_GRID = 16
const VIDEO_GRID = 32
/** The video model makes one first frame, and then so many at a time. */
const FRAME_GROUP = 8

const node = (class_type: string, inputs: Record<string, unknown>) => ({ class_type, inputs })

/** An output of another node. */
const from = (number: number, output = 0) => [String(number), output]

const nearest = (value: number, step: number) => Math.round(value / step) * step

const sizeOf = (width: number, height: number, grid: number) => ({
  width: Math.max(SMALLEST_SIDE, nearest(width, grid)),
  height: Math.max(SMALLEST_SIDE, nearest(height, grid)),
})

export const withPhotoStyle = (prompt: string) => `${prompt}. ${PHOTO_STYLE}`

/** FLUX.2 Klein, in four steps. */
export function fluxWorkflow({ prompt, width, height, seed, prefix }: Order): Graph {
  const size = sizeOf(width, height, PHOTO_GRID)
  return {
    1: node('UNETLoader', { unet_name: 'flux-2-klein-4b.safetensors', weight_dtype: 'default' }),
    2: node('CLIPLoader', { clip_name: 'qwen_3_4b.safetensors', type: 'flux2', device: 'default' }),
    3: node('VAELoader', { vae_name: 'flux2-vae.safetensors' }),
    4: node('CLIPTextEncode', { text: withPhotoStyle(prompt), clip: from(2) }),
    5: node('EmptyFlux2LatentImage', { ...size, batch_size: 1 }),
    6: node('Flux2Scheduler', { steps: 4, ...size }),
    7: node('KSamplerSelect', { sampler_name: 'euler' }),
    8: node('RandomNoise', { noise_seed: seed }),
    9: node('BasicGuider', { model: from(1), conditioning: from(4) }),
    10: node('SamplerCustomAdvanced', {
      noise: from(8),
      guider: from(9),
      sampler: from(7),
      sigmas: from(6),
      latent_image: from(5),
    }),
    11: node('VAEDecode', { samples: from(10), vae: from(3) }),
    12: node('SaveImage', { images: from(11), filename_prefix: prefix }),
  }
}

/** LTX-2, with sound: eight steps at half the size, doubled, and three steps that refine it. */
export function ltxWorkflow({ prompt, width, height, seconds = SECONDS.usual, seed, prefix }: Order): Graph {
  const halfSize = sizeOf(width / 2, height / 2, VIDEO_GRID)
  const length = clampTo(seconds, SECONDS)
  const frames = nearest(length * FRAME_RATE, FRAME_GROUP) + 1
  const sampling = { guider: from(13), sampler: from(11) }
  return {
    1: node('CheckpointLoaderSimple', { ckpt_name: VIDEO_CHECKPOINT }),
    2: node('LTXAVTextEncoderLoader', {
      text_encoder: 'gemma_3_12B_it_fp8_scaled.safetensors',
      ckpt_name: VIDEO_CHECKPOINT,
      device: 'default',
    }),
    3: node('LTXVAudioVAELoader', { ckpt_name: VIDEO_CHECKPOINT }),
    4: node('CLIPTextEncode', { text: prompt, clip: from(2) }),
    5: node('CLIPTextEncode', { text: NOT_IN_VIDEO, clip: from(2) }),
    6: node('LTXVConditioning', { positive: from(4), negative: from(5), frame_rate: FRAME_RATE }),
    7: node('EmptyLTXVLatentVideo', { ...halfSize, length: frames, batch_size: 1 }),
    8: node('LTXVEmptyLatentAudio', {
      frames_number: frames,
      frame_rate: FRAME_RATE,
      batch_size: 1,
      audio_vae: from(3),
    }),
    9: node('LTXVConcatAVLatent', { video_latent: from(7), audio_latent: from(8) }),
    10: node('RandomNoise', { noise_seed: seed }),
    11: node('KSamplerSelect', { sampler_name: 'euler' }),
    12: node('ManualSigmas', {
      sigmas: '1.0, 0.99375, 0.9875, 0.98125, 0.975, 0.909375, 0.725, 0.421875, 0.0',
    }),
    13: node('CFGGuider', { model: from(1), positive: from(6), negative: from(6, 1), cfg: 1 }),
    14: node('SamplerCustomAdvanced', {
      ...sampling,
      noise: from(10),
      sigmas: from(12),
      latent_image: from(9),
    }),
    15: node('LTXVSeparateAVLatent', { av_latent: from(14) }),
    16: node('LatentUpscaleModelLoader', { model_name: 'ltx-2-spatial-upscaler-x2-1.0.safetensors' }),
    17: node('LTXVLatentUpsampler', { samples: from(15), upscale_model: from(16), vae: from(1, 2) }),
    18: node('LTXVConcatAVLatent', { video_latent: from(17), audio_latent: from(15, 1) }),
    19: node('RandomNoise', { noise_seed: seed + 1 }),
    20: node('ManualSigmas', { sigmas: '0.909375, 0.725, 0.421875, 0.0' }),
    21: node('SamplerCustomAdvanced', {
      ...sampling,
      noise: from(19),
      sigmas: from(20),
      latent_image: from(18),
    }),
    22: node('LTXVSeparateAVLatent', { av_latent: from(21) }),
    23: node('VAEDecodeTiled', {
      samples: from(22),
      vae: from(1, 2),
      tile_size: 512,
      overlap: 64,
      temporal_size: 4096,
      temporal_overlap: 8,
    }),
    24: node('LTXVAudioVAEDecode', { samples: from(22, 1), audio_vae: from(3) }),
    25: node('CreateVideo', { images: from(23), fps: FRAME_RATE, audio: from(24), codec: 'h264' }),
    26: node('SaveVideo', { video: from(25), filename_prefix: prefix, format: 'mp4', codec: 'h264' }),
  }
}
