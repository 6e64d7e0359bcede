export const GPU_POWER_PREFERENCE = 'high-performance'

export interface GpuProbeResult {
  available: boolean
  /** Vendor and architecture. */
  name: string | null
}

const NO_GPU: GpuProbeResult = { available: false, name: null }

/** Whether a graphics card can run the models in half precision. Never fails. */
export async function probeGpu(): Promise<GpuProbeResult> {
  try {
    const adapter: (GPUAdapter & { isFallbackAdapter?: boolean }) | null =
      await navigator.gpu.requestAdapter({ powerPreference: GPU_POWER_PREFERENCE })
    if (!adapter) return NO_GPU
    const { info, features } = adapter
    // Older browsers say it on the adapter itself.
    const isSoftware = info?.isFallbackAdapter ?? adapter.isFallbackAdapter
    if (isSoftware || !features.has('shader-f16')) return NO_GPU
    const name = [info?.vendor, info?.architecture].filter(Boolean).join(' ')
    return { available: true, name: name || null }
  } catch {
    return NO_GPU
  }
}
