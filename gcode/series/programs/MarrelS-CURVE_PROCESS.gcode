# date=2024_03_05_14_07_09
# version=1.0.0
# algorithmVersion=1.0.0
# gc={"size":{"w":500,"h":250}}
# gc={"offset":{"x":50,"y":0}}
# gc={"start":{"x":0,"y":0.0000}}
# gc={"keys":["x","y"],"rm":1}
# timeConfig={"vectorAccel":380,"bitmapAccel":380,"thresholdAngle":175}
G90
G0 F3000

# Marrels HEAD
G0 F9600
M9064 B3
M9039 C2
# LASER_CYLINDER_CURVED_SURFACE must reset U

G0 X0 Y0

M4 S0
G1 F1000
M19 S1
M18 S0

G4 P0.1
M104 X0

M15 S255

# motion_start
# motionConfig={"color": 16421416}

# blockConfig={"powerFactor": 0.5, "isVector": true} 

(cut.svg: power 500, speed 600)

# blockConfig={"powerFactor": 0.2, "isVector": true} 

(score.svg: power 200, speed 3000)
# blockConfig={"powerFactor":0.6,"density":10,"power":[10,600],"bitmapMode":"grayscale","isVector":false}
(photo.png: power 600, speed 4800)
# motion_end
# END
# Marrels CURVE
G0 S0
M3 S0
G0 Z0
# LASER_CYLINDER_CURVED_SURFACE must reset U

G0 X0 Y0
G0 F10000
G1 F10000
G4 P0.1
M6 P1
